/*
 * What the agent's scripts get for `exceljs`. Cells that look alike share one style once the library has read them from a file, so
 * bold letters or a colour for one row showed in others too, without a word. Here a cell gets a style of its own as soon as a script
 * reads or sets something in it.
 */
const ExcelJS = require("exceljs");
const JSZip = require("jszip");
const PageSetupPropertiesXform = require("exceljs/lib/xlsx/xform/sheet/page-setup-properties-xform");
const PageSetupXform = require("exceljs/lib/xlsx/xform/sheet/page-setup-xform");
const StylesXform = require("exceljs/lib/xlsx/xform/style/styles-xform");
const TableStyleInfoXform = require("exceljs/lib/xlsx/xform/table/table-style-info-xform");
const XLSX = require("exceljs/lib/xlsx/xlsx");

const sheet = new ExcelJS.Workbook().addWorksheet("any");
const [Cell, Column] = [sheet.getCell("A1"), sheet.getColumn(1)].map(Object.getPrototypeOf);
const STYLE = Symbol("style");

/** Whose a style is, or a part of it, such as a font. What nobody owns may be shared. */
const owners = new WeakMap();

const isRecord = (value) => value !== null && typeof value === "object";

function copyOf(value) {
  if (!isRecord(value)) return value;
  const copy = Array.isArray(value) ? [] : {};
  for (const name of Object.keys(value)) copy[name] = copyOf(value[name]);
  return copy;
}

function ownCopy(value, owner) {
  if (!isRecord(value) || owners.get(value) === owner) return value;
  const own = copyOf(value);
  owners.set(own, owner);
  return own;
}

function ownStyle(style, owner) {
  if (!style || owners.get(style) === owner) return style;
  const own = {};
  for (const name of Object.keys(style)) own[name] = ownCopy(style[name], owner);
  owners.set(own, owner);
  return own;
}

/** Merged cells are one to the eye, and each has its part of the border. */
function setStyle(cell, style) {
  const shared = cell[STYLE];
  if (style === shared) return;
  cell[STYLE] = style;
  const range = cell.isMerged && cell.worksheet._merges[cell.master.address];
  if (range)
    range.forEachAddress((address) => {
      const one = cell.worksheet.getCell(address);
      if (one[STYLE] === shared) one[STYLE] = style;
    });
}

Object.defineProperty(Cell, "style", {
  configurable: true,
  get() {
    setStyle(this, ownStyle(this[STYLE], this.master));
    return this[STYLE];
  },
  set(style) {
    const isOfOther = (part) => isRecord(part) && (owners.get(part) ?? this.master) !== this.master;
    this[STYLE] = isOfOther(style) || Object.values(style ?? {}).some(isOfOther) ? copyOf(style) : style;
  },
});

for (const name of ["numFmt", "font", "alignment", "border", "fill", "protection"]) {
  Object.defineProperty(Cell, name, {
    get() {
      const part = this[STYLE][name];
      const own = ownCopy(part, this.master);
      if (own !== part) setStyle(this, { ...this[STYLE], [name]: own });
      return own;
    },
    set(value) {
      const isOfOther = isRecord(value) && owners.has(value);
      setStyle(this, { ...this[STYLE], [name]: isOfOther ? copyOf(value) : value });
    },
  });
  const { set } = Object.getOwnPropertyDescriptor(Column, name);
  Object.defineProperty(Column, name, {
    get() {
      this.style = ownStyle(this.style, this);
      return this.style[name];
    },
    set,
  });
}

const { _applyStyle } = Column;
Column._applyStyle = function (...args) {
  this.style = ownStyle(this.style, this);
  return _applyStyle.apply(this, args);
};

/** To be saved, which changes nothing in it. */
const { set: setModel } = Object.getOwnPropertyDescriptor(Cell, "model");
Object.defineProperty(Cell, "model", {
  get() {
    const { model } = this._value;
    model.style = this[STYLE];
    if (this._comment) model.comment = this._comment.model;
    return model;
  },
  set: setModel,
});

/** The library would write each cell's own style anew, which takes long for a large sheet. */
const { addStyleModel } = StylesXform.prototype;
const known = new WeakMap();
StylesXform.prototype.addStyleModel = function (style, cellType) {
  if (!style || !this.weakMap || this.weakMap.has(style)) return addStyleModel.call(this, style, cellType);
  const ids = known.get(this.weakMap) ?? new Map();
  known.set(this.weakMap, ids);
  const key = `${cellType} ${JSON.stringify(style)}`;
  if (!ids.has(key)) ids.set(key, addStyleModel.call(this, style, cellType));
  return ids.get(key);
};

/** LibreOffice writes "true" where the library knows only "1", and a sheet set to fit its page lost that. */
for (const { prototype } of [PageSetupPropertiesXform, PageSetupXform]) {
  const { parseOpen } = prototype;
  prototype.parseOpen = function (node) {
    const attributes = Object.entries(node.attributes).map(([name, value]) => [
      name,
      value === "true" ? "1" : value,
    ]);
    return parseOpen.call(this, { ...node, attributes: Object.fromEntries(attributes) });
  };
}

/** The library takes a sheet without a number for its first page to begin at 1, and each saved one printed as page 1. */
const { parseOpen } = PageSetupXform.prototype;
PageSetupXform.prototype.parseOpen = function (node) {
  const isOpen = parseOpen.call(this, node);
  if (isOpen && !this.model.useFirstPageNumber) this.model.firstPageNumber = undefined;
  return isOpen;
};

/** The library could not save a table without a style of its own, as openpyxl writes them. */
const { render } = TableStyleInfoXform.prototype;
TableStyleInfoXform.prototype.render = function (stream, style) {
  return style ? render.call(this, stream, style) : false;
};

/** A file without a theme, as LibreOffice writes it, would name one that is not there. Without any, the library adds its own. */
const { addThemes } = XLSX.prototype;
XLSX.prototype.addThemes = function (writer, { themes }) {
  return addThemes.call(this, writer, Object.keys(themes ?? {}).length ? { themes } : {});
};

/*
 * The library drops the links to other workbooks, while formulas go on naming them by their place in that list, as `[1]Rates!B2`.
 * So they are kept from the file that was read, and put into the one that is written as long as a formula reads any.
 */
const LINKS = Symbol("links to other workbooks");
const RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const LINK_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.externalLink+xml";
const READS_OTHER = /<(?:f|formula[12]?|definedName)(?:\s[^>]*)?>[^<]*\[[1-9]\d*\][^<[\]]*!/;

const textsOf = (parts) => Promise.all(parts.map((part) => part.async("string")));

/** The files of all links, and those that the workbook lists, in its order. */
async function linksIn(zip) {
  const parts = zip.file(/^xl\/externalLinks\//);
  if (!parts.length) return null;
  const [book, relations] = await textsOf([
    zip.file("xl/workbook.xml"),
    zip.file("xl/_rels/workbook.xml.rels"),
  ]);
  const targets = new Map(
    relations
      .match(/<[^>]+>/g)
      .map((one) => [/\sId="([^"]*)/.exec(one)?.[1], /\sTarget="(?:\/xl\/)?([^"]*)/.exec(one)?.[1]]),
  );
  const listed = [...book.matchAll(/<(?:\w+:)?externalReference\s[^>]*?:id="([^"]*)/g)];
  const texts = await textsOf(parts);
  return {
    parts: parts.map(({ name }, index) => [name, texts[index]]),
    listed: listed.map(([, id]) => targets.get(id)),
  };
}

async function addLinks(zip, { parts, listed }) {
  const formulas = await textsOf(zip.file(/^xl\/(?:workbook|worksheets\/[^/]*)\.xml$/));
  if (!formulas.some((xml) => READS_OTHER.test(xml))) return;
  for (const [name, text] of parts) zip.file(name, text);
  const add = async (name, end, elementOf) => {
    const [xml] = await textsOf([zip.file(name)]);
    zip.file(
      name,
      xml.replace(end, () => listed.map(elementOf).join("") + end),
    );
  };
  const type = `ContentType="${LINK_TYPE}"`;
  await add("[Content_Types].xml", "</Types>", (target) => `<Override PartName="/xl/${target}" ${type}/>`);
  const kind = `Type="${RELATIONS}/externalLink"`;
  await add(
    "xl/_rels/workbook.xml.rels",
    "</Relationships>",
    (target, index) => `<Relationship Id="link${index}" ${kind} Target="${target}"/>`,
  );
  const [book] = await textsOf([zip.file("xl/workbook.xml")]);
  const list = listed.map((_, index) => `<externalReference r:id="link${index}"/>`).join("");
  zip.file(
    "xl/workbook.xml",
    book.replace("</sheets>", `</sheets><externalReferences>${list}</externalReferences>`),
  );
}

const { _finalize } = XLSX.prototype;
XLSX.prototype._finalize = async function (writer) {
  const links = this.workbook[LINKS];
  if (links) await addLinks(writer.zip, links);
  return _finalize.call(this, writer);
};

/**
 * The library finds the remarks and tables of a sheet only where Excel keeps them, and failed at a workbook that openpyxl had
 * written. So it gets them under those names, and their texts in the one form that it reads.
 */
const { load } = XLSX.prototype;
const usualName = (name) =>
  name.replace("comments/comment", "comments").replace("commentsDrawing", "vmlDrawing");
XLSX.prototype.load = async function (data, options) {
  const zip = await JSZip.loadAsync(data, { base64: options?.base64 });
  this.workbook[LINKS] = await linksIn(zip);
  let isOfOther = false;
  for (const part of zip.file(/^xl\/worksheets\/_rels\//)) {
    const links = await part.async("string");
    const usual = links.replace(
      /(?<=\sTarget=")(?:\/xl|\.\.)\/([^"]*)/g,
      (_, name) => `../${usualName(name)}`,
    );
    if (usual === links) continue;
    isOfOther = true;
    zip.file(part.name, usual);
  }
  if (!isOfOther) return load.call(this, data, options);
  for (const part of zip.file(/^xl\/(?:comments\/comment|drawings\/commentsDrawing)/)) {
    const text = await part.async("string");
    zip.file(
      usualName(part.name),
      text.replace(/<text>(<t[\s>].*?<\/t>)<\/text>/gs, "<text><r>$1</r></text>"),
    );
  }
  return load.call(this, await zip.generateAsync({ type: "nodebuffer" }), { ...options, base64: false });
};

module.exports = ExcelJS;
