/* The extraction script: one path in, one JSON object out. It runs as a child, since a stranger's file may hang or crash a reader. */

import path from "node:path";
import { IMAGE_EXTENSIONS } from "../extensions.ts";

type Answer = { ok: true; text: string } | { ok: false; error: string };

/** Each format loads its own libraries only. */
async function readerFor(extension: string): Promise<((filePath: string) => Promise<string>) | null> {
  if (extension === ".docx") return (await import("./word.ts")).readWord;
  if (extension === ".xlsx") return (await import("./workbook.ts")).readWorkbook;
  if (extension === ".pptx") return (await import("./slides.ts")).readSlides;
  if (extension === ".pdf") return (await import("./pdf.ts")).readPdf;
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
const answer = await extract(process.argv.slice(2));
process.stdout.write(`${JSON.stringify(answer)}\n`, () => process.exit(answer.ok ? 0 : 1));
