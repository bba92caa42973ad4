// A patch: what plays until the next one is chosen. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class WsPatch : public WsAbstractNode {
    Q_GADGET
    Q_PROPERTY(int patchChangeNumber READ patchChangeNumber WRITE setPatchChangeNumber)
    Q_PROPERTY(bool hasProgramChange READ hasProgramChange WRITE setHasProgramChange)
    Q_PROPERTY(int patchNumber READ patchNumber WRITE setPatchNumber)
    Q_PROPERTY(bool defersPatchChange READ defersPatchChange WRITE setDefersPatchChange)
    Q_PROPERTY(bool instantlyKillsPatches READ instantlyKillsPatches WRITE setInstantlyKillsPatches)
    Q_DECLARE_TR_FUNCTIONS(WsPatch)

public:
    // Creates a patch that responds to program changes.
    static std::shared_ptr<WsPatch> patchWithNameAndDocument(const QString& name, ConcertDocument* document);

    using WsAbstractNode::WsAbstractNode;
    void init() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The program change that selects the patch, from 0 to 127.
    int patchChangeNumber() const;
    void setPatchChangeNumber(int number);
    bool hasProgramChange() const;
    void setHasProgramChange(bool hasProgramChange);
    // The number that the patch list shows. Does not register undo.
    int patchNumber() const;
    void setPatchNumber(int number);
    // True if a change to another patch waits until notes and pedals are released.
    bool defersPatchChange() const;
    void setDefersPatchChange(bool defers);
    // True if choosing this patch silences the previous one at once.
    bool instantlyKillsPatches() const;
    void setInstantlyKillsPatches(bool kills);
    // The patch file that was last loaded into the patch; empty if there is none. Does not register undo.
    QString patchPath() const { return m_patchPath; }
    void setPatchPath(const QString& path) { m_patchPath = path; }

    bool isPatch() const override { return true; }
    QString localizedTypeName() const override { return tr("Patch"); }
    WsNodes patches() override { return {self(this)}; }
    int patchCount() const override { return 1; }
    QString exportNameWithNumDigits(int digits) const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    int returnNextAndResetPatchNumberTo(int number) override;
    QString basicDescription() const override;

private:
    QString m_patchPath;
};
