/*
 * What the agent's scripts get for `pptxgenjs`. The library writes its own name into each presentation as title, subject, author and
 * company, which its recipients read. Here they are empty until a script sets them.
 */
const PptxGenJS = require("pptxgenjs");

module.exports = class extends PptxGenJS {
  constructor() {
    super();
    Object.assign(this, { title: "", subject: "", author: "", company: "" });
  }
};
