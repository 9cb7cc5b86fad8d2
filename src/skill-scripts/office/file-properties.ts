import type { Element } from "@xmldom/xmldom";
import { shorten } from "../../shared/values/index.ts";
import { elementsIn, type OfficePackage } from "./office-package.ts";
import { nearest } from "./templates/paragraphs.ts";

const ABOUT_FILE = "docProps/core.xml";
const ABOUT_PROGRAM = "docProps/app.xml";
/** Those that everybody sees in their programs come first. */
const PARTS = [ABOUT_FILE, ABOUT_PROGRAM, "docProps/custom.xml"];
const SET_AT_EACH_SAVE = /^(?:created|modified|lastPrinted|revision)$/;

const [LONGEST, MOST_LISTED] = [200, 20];

async function textsIn(file: OfficePackage): Promise<(readonly [part: string, property: Element])[]> {
  const parts = PARTS.filter((one) => file.has(one));
  const all = await Promise.all(parts.map(async (part) => elementsIn(await file.part(part), "*")));
  return all.flatMap((found, index) =>
    found.filter((one) => !elementsIn(one, "*").length).map((one) => [parts[index] ?? "", one] as const),
  );
}

/** Programs show a file's title above its pages, so what is to be filled in there is filled in too. */
export async function changeProperties(file: OfficePackage, change: (text: string) => string): Promise<void> {
  for (const [, property] of await textsIn(file)) {
    const text = property.textContent ?? "";
    const changed = change(text);
    if (changed !== text) property.textContent = changed;
  }
}

/**
 * Title, author and the like, by their names. No page shows them, and whoever makes a file from another one has to know what they
 * still tell of that.
 */
export async function propertiesOf(
  file: OfficePackage,
): Promise<{ readonly properties?: Record<string, string> }> {
  const found: [name: string, text: string][] = [];
  for (const [part, one] of await textsIn(file)) {
    const name = nearest(one, ["property"])?.getAttribute("name") ?? one.localName ?? "";
    const text = one.textContent?.trim();
    const isOfUser =
      part === ABOUT_PROGRAM ? /^(?:Company|Manager)$/.test(name) : !SET_AT_EACH_SAVE.test(name);
    if (text && isOfUser) found.push([name, shorten(text, LONGEST)]);
  }
  if (!found.length) return {};
  // Programs that manage sources or documents keep dozens of their own there.
  const more = found.splice(MOST_LISTED).length;
  return { properties: Object.fromEntries([...found, ...(more ? [["…", `${more} more`]] : [])]) };
}

/** Readers take results that depend on the day, such as an age, for those of this one. */
export async function noteCalculated(workbook: OfficePackage): Promise<void> {
  if (!workbook.has(ABOUT_FILE)) return;
  for (const saved of elementsIn(await workbook.part(ABOUT_FILE), "modified"))
    saved.textContent = new Date().toISOString().replace(/\.\d+/, "");
}

/** A title that repeats a line of the text goes along with it, as in a translation. */
export async function followTitle(
  file: OfficePackage,
  lines: readonly (readonly [before: string, after: string])[],
): Promise<void> {
  if (!file.has(ABOUT_FILE)) return;
  for (const title of elementsIn(await file.part(ABOUT_FILE), "title")) {
    const old = title.textContent?.trim();
    const line = lines.find(([before, after]) => before.trim() === old && after.trim());
    if (old && line) title.textContent = line[1].trim();
  }
}
