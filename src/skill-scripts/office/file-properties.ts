import { shorten } from "../../shared/values/index.ts";
import { elementsIn, type OfficePackage } from "./office-package.ts";
import { nearest } from "./templates/paragraphs.ts";

const ABOUT_FILE = "docProps/core.xml";
const ABOUT_PROGRAM = "docProps/app.xml";
/** Those that everybody sees in their programs come first. */
const PARTS = [ABOUT_FILE, ABOUT_PROGRAM, "docProps/custom.xml"];
const SET_AT_EACH_SAVE = /^(?:created|modified|lastPrinted|revision)$/;

const [LONGEST, MOST_LISTED] = [200, 20];

/**
 * Title, author and the like, by their names. No page shows them, and whoever makes a file from another one has to know what they
 * still tell of that.
 */
export async function propertiesOf(
  file: OfficePackage,
): Promise<{ readonly properties?: Record<string, string> }> {
  const found: [name: string, text: string][] = [];
  for (const part of PARTS.filter((one) => file.has(one)))
    for (const one of elementsIn(await file.part(part), "*")) {
      const name = nearest(one, ["property"])?.getAttribute("name") ?? one.localName ?? "";
      const text = one.textContent?.trim();
      const isOfUser =
        part === ABOUT_PROGRAM ? /^(?:Company|Manager)$/.test(name) : !SET_AT_EACH_SAVE.test(name);
      if (text && isOfUser && !elementsIn(one, "*").length) found.push([name, shorten(text, LONGEST)]);
    }
  if (!found.length) return {};
  // Programs that manage sources or documents keep dozens of their own there.
  const more = found.splice(MOST_LISTED).length;
  return { properties: Object.fromEntries([...found, ...(more ? [["…", `${more} more`]] : [])]) };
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
