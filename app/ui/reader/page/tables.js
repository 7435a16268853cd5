// Tables. Of their rows that move on to the next page the engine tells wrong places, and it draws their lines through
// the text. So of a table that fits on no page each row becomes a table of its own, with cells as wide as before.
const tables = (() => {
  const depthOf = (part) => part.getBoundingClientRect()[pages.across];
  const isLong = (table) => table.rows?.length > 0 && depthOf(table) > pages.margins().depth;
  const kept = () => options.whole ? "avoid" : "auto";  // what fits on a page

  // A cell beside several rows would tie them together. It stands in the first of them, above empty ones.
  const splitCells = (table) => {
    let section, above;  // by column: the cell that goes on there, and for how many rows
    for (const row of table.rows) {
      if (row.parentElement !== section) section = row.parentElement, above = [];
      let column = 0;
      for (const cell of [...row.cells, null]) {
        for (let over; (over = above[column])?.left > 0; column += over.cell.colSpan) {
          const next = over.cell.cloneNode(false);
          next.removeAttribute("id");
          next.style.setProperty("border-block-start", "none", "important");
          over.cell.style.setProperty("border-block-end", "none", "important");
          row.insertBefore(next, cell);
          over.cell = next, --over.left;
        }
        if (!cell) break;
        above[column] = {cell, left: (cell.rowSpan || Infinity) - 1};
        column += cell.colSpan;
        if (cell.rowSpan !== 1) cell.rowSpan = 1;
      }
    }
  };

  // Many columns may need more than the page has, and would run on over those behind it.
  const narrow = {of: "table", change: (table) => pages.runsOver(table) && {"qvl-narrowed": ""}};

  const part = {
    of: "table",
    change: (table, look) => {
      if (!isLong(table)) return {"--qvl-break": kept()};
      const rows = [...table.rows], cells = rows.flatMap((row) => [...row.cells]);
      if (!cells.length) return {"--qvl-break": "auto"};
      const line = getComputedStyle(cells.at(-1)).borderBlockEndWidth, space = look.borderSpacing.split(" ").at(-1);
      const isCollapsed = look.borderCollapse === "collapse";
      const parts = [table, ...table.children, ...rows].map((part) => {
        const isRow = part.localName === "tr", isHidden = /none|column/.test(getComputedStyle(part).display);
        const isWhole = isRow && depthOf(part) < pages.margins().depth / 2;
        return [part, {
          "--qvl-display": isHidden ? "none" : isRow ? "table" : "block",
          "--qvl-break": isWhole ? kept() : "auto",
          ...isRow && !isCollapsed && {border: "0"},  // which only now would be seen
          // Of a row that is broken itself, the engine draws lines that cells share through the text.
          ...isRow && isCollapsed && {"border-collapse": isWhole ? "collapse" : "separate", "border-spacing": "0"},
        }];
      });
      const sizes = [table, ...cells].map(
          (part) => [part, {"--qvl-size": `${part.getBoundingClientRect()[pages.along]}px`}]);
      return [...parts, ...sizes, [table, {"qvl-parted": "", "--qvl-gap": isCollapsed ? line : space}]];
    },
  };

  return {
    // They are measured in one long column, as the engine takes seconds to break thousands of rows. Where there may be
    // long ones, the chapter begins with that, which saves a layout.
    areMany: () => [...document.querySelectorAll("body table")].some(({rows}) => rows?.length > 20),
    measure: (isOne) => isOne ? body.style.setProperty("--qvl-columns", "auto")
                              : body.style.removeProperty("--qvl-columns"),

    fit: (isMeasured) => {  // was anything changed?
      const all = [...document.querySelectorAll("body table")], isNarrowed = passes.run([narrow], true);
      if (!isMeasured && !all.some((table) => table.getClientRects().length > 1)) return isNarrowed;
      tables.measure(true);
      all.filter(isLong).forEach(splitCells);
      passes.run([part], true);
      tables.measure(false);
      return true;
    },
  };
})();
