/* The extraction script: one path in, one JSON object out. It runs as a child, since a stranger's file may hang or crash a reader. */

import path from "node:path";
import { IMAGE_EXTENSIONS, OFFICE_EXTENSIONS } from "../extensions.ts";

type Answer = { ok: true; text: string } | { ok: false; error: string };

/** Each format loads its own libraries only. */
async function readerFor(extension: string): Promise<((filePath: string) => Promise<string>) | null> {
  if (extension === ".pdf") return (await import("./pdf.ts")).readPdf;
  if (extension === ".rtf") return (await import("./rich-text.ts")).readRichText;
  if (OFFICE_EXTENSIONS.has(extension)) return (await import("./office.ts")).readOfficeFile;
  return IMAGE_EXTENSIONS.has(extension) ? (await import("./recognition.ts")).readImage : null;
}

async function extract([filePath, ...more]: readonly string[]): Promise<Answer> {
  if (filePath === undefined || more.length > 0) return { ok: false, error: "USAGE" };
  const extension = path.extname(filePath).toLowerCase();
  try {
    const read = await readerFor(extension);
    if (!read) return { ok: false, error: `UNSUPPORTED:${extension}` };
    return { ok: true, text: (await read(filePath)).trim() };
  } catch (error) {
    return {
      ok: false,
      error: error instanceof Error ? `${error.name}: ${error.message}` : `Error: ${error}`,
    };
  }
}

// Libraries print their warnings, and standard output is for the answer alone.
console.log = console.error;
// The drawing library would read every font of the machine, and only pages without text are drawn.
process.env.DISABLE_SYSTEM_FONTS_LOAD = "1";
// A scan takes minutes, and nobody reads the answer once the caller has crashed.
const caller = process.ppid;
setInterval(() => process.ppid === caller || process.exit(1), 1000).unref();
const answer = await extract(process.argv.slice(2));
process.stdout.write(`${JSON.stringify(answer)}\n`, () => process.exit(answer.ok ? 0 : 1));
