// Classes of a plug-in that have the names and functions of classes of the program, as happens by chance.
#pragma once

class Semaphore {
public:
    explicit Semaphore(unsigned count = 0);
    void post();
    void wait();
    unsigned count() const { return m_count; }

private:
    unsigned m_count;
    [[maybe_unused]] char m_room[64] = {};  // for the data of the program's class, which would else damage the stack
};

class Observable {
public:
    virtual ~Observable();
    virtual int value();
};

class Document {
public:
    void showWindows();
    int timesShown() const { return m_timesShown; }

private:
    int m_timesShown = 0;
    [[maybe_unused]] char m_room[256] = {};
};
