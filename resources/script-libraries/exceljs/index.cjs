/*
 * What the agent's scripts get for `exceljs`. Cells that look alike share one style once the library has read them from a file, so
 * a colour for one row showed in others too, without a word. Here a cell gets a style of its own when something in it is set.
 */
const ExcelJS = require("exceljs");

const sheet = new ExcelJS.Workbook().addWorksheet("any");
const [Cell, Column] = [sheet.getCell("A1"), sheet.getColumn(1)].map(Object.getPrototypeOf);

for (const name of ["numFmt", "font", "alignment", "border", "fill", "protection"]) {
  const { get, set } = Object.getOwnPropertyDescriptor(Cell, name);
  Object.defineProperty(Cell, name, {
    get,
    set(value) {
      const shared = this.style;
      const own = { ...shared };
      for (const cell of mergedWith(this)) if (cell.style === shared) cell.style = own;
      set.call(this, value);
    },
  });
}

/** Merged cells are one to the eye, and each has its part of the border. */
function mergedWith(cell) {
  const range = cell.isMerged && cell.worksheet._merges[cell.master.address];
  const cells = [cell];
  if (range) range.forEachAddress((address) => cells.push(cell.worksheet.getCell(address)));
  return cells;
}

const { _applyStyle } = Column;
Column._applyStyle = function (...args) {
  this.style = { ...this.style };
  return _applyStyle.apply(this, args);
};

module.exports = ExcelJS;
