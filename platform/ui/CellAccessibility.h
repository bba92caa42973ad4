// Shows the cells of all CellViews to screen readers, as children of their view.
#pragma once

// Called once, before the first view is asked for.
void showCellsToScreenReaders();
