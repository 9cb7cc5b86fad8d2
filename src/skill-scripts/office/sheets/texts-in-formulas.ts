/* Formulas, choice lists and filters compare cells with texts. When a cell's text changes, theirs has to change with it. */
import type { Element } from "@xmldom/xmldom";
import { asTyped } from "../../../shared/text-direction/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import { FORMULA_ELEMENTS } from "./new-names.ts";
import { askToCompute } from "./set-cells.ts";
import { sheetParts } from "./sheet-text.ts";

/** Names of sheets, texts, and what opens and closes the arguments of a function. */
const TOKENS = /'(?:[^']|'')*'|"((?:[^"]|"")*)"|([\w.]*)\(|\)/g;
/** Their texts are codes, such as "d" for days, or name what stays as it is. */
const TAKES_CODES =
  /^(?:TEXT|DATEDIF|CONVERT|CELL|INFO|INDIRECT|HYPERLINK|GETPIVOTDATA|CUBE\w+|RTD|WEBSERVICE|FILTERXML)$/i;
const FILTERS = /^(?:filter|customFilter)$/;
const MAX_PLACES = 5;
/** Excel takes a file for damaged that has a longer one in a formula. */
const MAX_TEXT = 255;

/** Excel compares without regard to capitals. */
const keyOf = (text: string) => asTyped(text).toLowerCase();

interface Followed {
  /** Old texts that stood there, in small letters. */
  readonly found: ReadonlySet<string>;
  /** Texts that stay, with their places. */
  readonly left: Readonly<Record<string, string>>;
}

/** `changes` are whole texts of cells. With `isTranslated`, all other words in formulas are named too. */
export async function followTexts(
  workbook: OfficePackage,
  changes: Iterable<readonly [old: string, fresh: string]>,
  isTranslated: boolean,
): Promise<Followed> {
  const fresh = new Map<string, string>();
  for (const [old, text] of changes) if (old) fresh.set(keyOf(old), text);
  const found = new Set<string>();
  const left = new Map<string, Set<string>>();
  const concerned = new Map<string, boolean>();
  const isConcerned = (text: string) => {
    const part = text
      .toLowerCase()
      .replace(/^[<>=]+|[*?~]/g, "")
      .trim();
    const isPartOf = ([old, now]: readonly [string, string]) =>
      old.includes(part) && !now.toLowerCase().includes(part);
    return /\p{L}{2}|\p{sc=Han}/u.test(part) && (isTranslated || [...fresh].some(isPartOf));
  };
  const leave = (text: string, place: string, isSure = false) => {
    const isNamed = isSure || (concerned.get(text) ?? isConcerned(text));
    concerned.set(text, isNamed);
    if (isNamed) left.set(text, (left.get(text) ?? new Set()).add(place));
    return text;
  };
  const follow = (text: string, place: string): string => {
    const [, operator = "", words = ""] = /^(<>|=)?(.*)$/s.exec(text) ?? [];
    const key = keyOf(words);
    const own = fresh.get(key);
    if (own === undefined || own.length > MAX_TEXT) return leave(text, place, own !== undefined);
    found.add(key);
    return operator + own;
  };
  const followChoices = (text: string, place: string): string => {
    const choices = text.split(",").map((choice) => follow(choice.trim(), place));
    const isFit =
      choices.join(",").length <= MAX_TEXT && choices.join(",").split(",").length === choices.length;
    return isFit ? choices.join(",") : leave(text, place, true);
  };
  const sheets = new Map([...(await sheetParts(workbook))].map(([name, part]) => [part, name]));
  let hasChanged = false;
  for (const part of workbook.names(/^xl\/(?:workbook|(?:worksheets|tables)\/[^/]+)\.xml$/))
    for (const one of elementsIn(await workbook.part(part), "*")) {
      const name = one.localName ?? "";
      const placeOf = () => [sheets.get(part), cellsOf(one)].filter(Boolean).join("!");
      if (FILTERS.test(name) || (name === "cfRule" && one.hasAttribute("text"))) {
        const key = name === "cfRule" ? "text" : "val";
        const text = one.getAttribute(key);
        if (text) one.setAttribute(key, follow(text, placeOf()));
      } else if (name === "v" && one.parentNode && (one.parentNode as Element).getAttribute("t") === "str") {
        // The result that a formula had. Excel computes it anew.
        const result = fresh.get(keyOf(one.textContent ?? ""));
        if (result !== undefined) one.textContent = result;
      } else if (FORMULA_ELEMENTS.test(name) && !elementsIn(one, "*").length) {
        const formula = one.textContent ?? "";
        if (!formula.includes('"')) continue;
        const isList = nearest(one, ["dataValidation"])?.getAttribute("type") === "list";
        const changed = withTexts(formula, (text) => (isList ? followChoices : follow)(text, placeOf()));
        if (changed === formula) continue;
        one.textContent = changed;
        hasChanged = true;
      }
    }
  if (hasChanged) await askToCompute(workbook);
  return { found, left: Object.fromEntries([...left].map(([text, places]) => [text, listed([...places])])) };
}

function withTexts(formula: string, follow: (text: string) => string): string {
  const functions: string[] = [];
  return formula.replace(TOKENS, (token, text?: string, name?: string) => {
    if (name !== undefined) functions.push(name);
    else if (token === ")") functions.pop();
    if (text === undefined || TAKES_CODES.test(functions.at(-1) ?? "")) return token;
    return `"${follow(text.replaceAll('""', '"')).replaceAll('"', '""')}"`;
  });
}

function cellsOf(element: Element): string {
  const around = nearest(element, ["c", "dataValidation", "conditionalFormatting", "autoFilter", "table"]);
  const own = around ? elementsIn(around, "sqref")[0]?.textContent : element.getAttribute("name");
  return own || ["r", "sqref", "ref"].map((name) => around?.getAttribute(name)).find(Boolean) || "";
}

const listed = (places: readonly string[]) =>
  places.slice(0, MAX_PLACES).join(", ") +
  (places.length > MAX_PLACES ? ` and ${places.length - MAX_PLACES} more` : "");
