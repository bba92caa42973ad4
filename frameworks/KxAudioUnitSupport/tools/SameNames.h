// Test plug-in classes with the same names and functions as classes of the program, as can happen by chance.
#pragma once

class Semaphore {
public:
    explicit Semaphore(unsigned count = 0);
    void post();
    void wait();
    unsigned count() const { return m_count; }

private:
    unsigned m_count;
    // room for the data of the program's class, which would otherwise corrupt the stack
    [[maybe_unused]] char m_room[64] = {};
};

class Observable {
public:
    virtual ~Observable();
    virtual int value();
};

class Document {
public:
    void close();
    int timesClosed() const { return m_timesClosed; }

private:
    int m_timesClosed = 0;
    [[maybe_unused]] char m_room[256] = {};
};
