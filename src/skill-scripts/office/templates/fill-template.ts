import { readFile } from "node:fs/promises";
import type { Document, Element } from "@xmldom/xmldom";
import * as z from "zod";
import { listOf } from "../../../shared/values/index.ts";
import { extensionOf, officeCommand, readJson, refusal, writeOutput } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, PACKAGE_EXTENSIONS, remove } from "../office-package.ts";
import { cellsOfWorkbook, forgetResults } from "../sheets/formula-cells.ts";
import { nearest, paragraphsIn, replaceInParagraph, textOfParagraph, textPartsOf } from "./paragraphs.ts";

const PLACE = /\{\{\s*([^{}]+?)\s*\}\}/g;

/** Fills each `{{name}}` of a Word, Excel or PowerPoint file. Writes nothing while one of them has no value. */
export const fillTemplate = officeCommand(["TEMPLATE", "TEMPLATE DATA.json OUTPUT"], async (call) => {
  const source = call.input(...PACKAGE_EXTENSIONS);
  const template = await OfficePackage.open(await readFile(source), source);
  const parts = await textPartsOf(template);
  if (!call.wordsLeft) return { places: [...new Set(parts.flatMap(placesIn))] };

  const data = await readJson(call.input(), z.record(z.string(), z.unknown()));
  const output = call.output(extensionOf(source));
  if (extensionOf(source) === ".xlsx") await fillNumberCells(template, data);
  else for (const part of parts) repeatForLists(part, data);

  const missing = new Set<string>();
  let filled = 0;
  for (const paragraph of parts.flatMap(paragraphsIn))
    replaceInParagraph(paragraph, PLACE, ([, name = ""]) => {
      const value = valueAt(data, name);
      filled += 1;
      if (["string", "number", "boolean"].includes(typeof value)) return String(value);
      missing.add(name);
      return null;
    });
  if (missing.size)
    throw refusal("MISSING_VALUES", 'Nothing was written. Give "" for a place that is to stay empty.', {
      missing: [...missing],
    });
  if (!filled)
    throw refusal("NO_PLACES", "The template has no {{name}} to fill. Use replace_text on its wording.");
  return { ...(await writeOutput(output, await template.save())), filled };
});

const placesIn = (parent: Document | Element) =>
  paragraphsIn(parent).flatMap((paragraph) =>
    [...textOfParagraph(paragraph).matchAll(PLACE)].map(([, name = ""]) => name),
  );

function valueAt(data: unknown, name: string): unknown {
  const member = (value: unknown, key: string) =>
    typeof value === "object" && value && Object.hasOwn(value, key) ? Reflect.get(value, key) : undefined;
  return member(data, name) ?? name.split(".").reduce(member, data);
}

/** A table row, or else a paragraph, that names `{{list.member}}` or `{{list}}` stands once for each item. */
function repeatForLists(part: Document, data: unknown): void {
  const listNamedBy = (name: string) => {
    const [head = "", next = ""] = name.split(".");
    return Array.isArray(valueAt(data, head)) && !/^\d+$/.test(next) ? head : "";
  };
  const withLists = paragraphsIn(part).filter((paragraph) => placesIn(paragraph).some(listNamedBy));
  for (const original of new Set(withLists.map((paragraph) => nearest(paragraph, ["tr"]) ?? paragraph))) {
    const list = placesIn(original).map(listNamedBy).find(Boolean) ?? "";
    for (const index of listOf(valueAt(data, list)).keys()) {
      const copy = original.cloneNode(true) as Element;
      original.parentNode?.insertBefore(copy, original);
      for (const paragraph of paragraphsIn(copy))
        replaceInParagraph(paragraph, PLACE, ([, name = ""]) =>
          listNamedBy(name) === list ? `{{${list}.${index}${name.slice(list.length)}}}` : null,
        );
    }
    remove(original);
  }
}

/** A cell that is one place for a number becomes a number, so that formulas count it. */
async function fillNumberCells(workbook: OfficePackage, data: unknown): Promise<void> {
  const [sharedName] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = sharedName ? elementsIn(await workbook.part(sharedName), "si") : [];
  const cells = await cellsOfWorkbook(workbook);
  forgetResults(cells);
  for (const cell of cells) {
    const [[index], [inline]] = [elementsIn(cell, "v"), elementsIn(cell, "is")];
    const paragraph = cell.getAttribute("t") === "s" ? shared[Number(index?.textContent)] : inline;
    const text = paragraph ? textOfParagraph(paragraph).trim() : "";
    const [place] = text.matchAll(PLACE);
    const value = place?.[0] === text ? valueAt(data, place[1] ?? "") : null;
    if (typeof value !== "number") continue;
    remove(...[index, inline].flatMap((element) => element ?? []));
    cell.removeAttribute("t");
    cell.appendChild(elementLike(cell, "v", String(value)));
  }
}
