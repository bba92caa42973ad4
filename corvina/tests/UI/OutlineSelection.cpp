/*
 * Checks that the selection of a tree view can be set and read as the objects stored in its rows
 * instead of as indexes. One model and one view go through a chain of steps, so each expectation
 * depends on the selection and the expansion left by those before.
 */
#include <gtest/gtest.h>

#include <QStandardItemModel>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/UI/Views/WsOutlineViewAdditions.h"

namespace {

// Each call makes a new object, so the checks hold only if the variants compare by content and not
// by pointer.
QVariant object(const char* text) { return variantOf(std::make_shared<WsIdentity>(text)); }

TEST(OutlineSelection, isSetAndReadAsTheObjectsOfTheRows)
{
    QStandardItemModel model;
    const auto add = [](QStandardItem* parent, const char* text) {
        auto* item = new QStandardItem(text);
        // Only the first column carries the object; the second must not make a selected row count
        // twice.
        item->setData(object(text), rowObjectRole);
        parent->appendRow({item, new QStandardItem("second column")});
        return item;
    };
    auto* set = add(model.invisibleRootItem(), "set");
    add(set, "inner");
    add(model.invisibleRootItem(), "patch");
    model.appendRow(new QStandardItem("row without an object"));

    QTreeView outline;
    EXPECT_EQ(allSelectedItems(outline), QVariantList()) << "no model yet";
    outline.setModel(&model);
    outline.setSelectionMode(QAbstractItemView::ExtendedSelection);
    EXPECT_FALSE(selectedItem(outline).isValid());

    selectItemsByExtendingSelection(outline, {object("patch"), object("inner"), object("missing")}, false);
    EXPECT_EQ(allSelectedItems(outline), QVariantList {object("patch")}) << "the row of inner does not show";
    outline.expandAll();
    selectItemsByExtendingSelection(outline, {object("inner")}, true);
    // The result follows the order of the rows, not that of selecting: inner was added last but
    // comes first.
    EXPECT_EQ(allSelectedItems(outline), (QVariantList {object("inner"), object("patch")}));
    selectItemsByExtendingSelection(outline, {object("inner")}, false);
    EXPECT_EQ(allSelectedItems(outline), QVariantList {object("inner")});
    outline.collapseAll();
    EXPECT_EQ(allSelectedItems(outline), QVariantList()) << "it does not show any more";
    outline.expandAll();
    selectItemsByExtendingSelection(outline, {object("set")}, false);
    EXPECT_EQ(selectedItem(outline), object("set"));
    outline.selectAll();
    // All four rows are selected, but the one without an object is left out.
    EXPECT_EQ(allSelectedItems(outline).size(), 3);
}

}  // namespace
