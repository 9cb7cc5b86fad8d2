import { shorten } from "../../../shared/values/index.ts";
import { colourName } from "./colours.ts";
import { ourWords, titledPart } from "./markdown.ts";
import { attribute, type XmlElement } from "./xml.ts";

const MAX_RULES = 20;
const MAX_RULE = 200;
/** Stripes are rules too, on the number of the row. */
const CELL = /\$?\b[A-Z]{1,3}\$?\d/;

/** What colours cells by what they hold. `colours` has that of each style which a rule may name. */
export function colourRules(formats: readonly XmlElement[], colours: readonly string[]): string {
  const rules = formats.flatMap((format) =>
    format.children.flatMap((rule) => {
      const colour = attribute(rule, "dxfId") && colours[Number(attribute(rule, "dxfId"))];
      const formulas = rule.children.filter(({ name }) => name === "formula").map(({ text }) => text);
      const isByFormula = attribute(rule, "type") === "expression";
      if (!colour || (isByFormula && !formulas.some((formula) => CELL.test(formula)))) return [];
      const kind = isByFormula ? "" : attribute(rule, "operator") || attribute(rule, "type");
      const condition = [kind, formulas.join(" and ")].filter(Boolean).join(" ");
      return shorten(`- ${attribute(format, "sqref")}: ${colourName(colour)} where ${condition}`, MAX_RULE);
    }),
  );
  const further = rules.length > MAX_RULES ? [`- and ${rules.length - MAX_RULES} further rules`] : [];
  return ourWords(titledPart("[Cells coloured by a rule:]", [...rules.slice(0, MAX_RULES), ...further]));
}
