import { readFileSync, writeFileSync } from "node:fs";
import JSZip from "jszip";

/** Does to a Word file of one author what "Reject all changes" does there. */
export async function rejectAll(file: string, output: string): Promise<void> {
  const zip = await JSZip.loadAsync(readFileSync(file));
  const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
  const text = xml
    .replace(/<w:ins [^>]*[^/]>.*?<\/w:ins>/gs, "")
    // What ended with a new end goes on in the next paragraph.
    .replace(
      /<w:p(?: [^>]*)?><w:pPr>(?:(?!<\/w:pPr>).)*<w:ins [^>]*\/>(?:(?!<\/w:pPr>).)*<\/w:pPr>((?:(?!<\/w:p>).)*)<\/w:p>(<w:p(?: [^>]*)?>(?:<w:pPr>.*?<\/w:pPr>)?)/gs,
      "$2$1",
    )
    .replace(/<w:pPr>(?:(?!<\/w:pPr>).)*<w:pPrChange [^>]*>(.*?)<\/w:pPrChange><\/w:pPr>/gs, "$1")
    .replace(/<w:del [^>]*>|<\/w:del>/g, "")
    .replace(/(<\/?w:)delText/g, "$1t")
    .replace(/(<\/?w:)delInstrText/g, "$1instrText");
  // A comment goes with its sign.
  const signs = new Set([...text.matchAll(/<w:commentReference w:id="(\d+)"/g)].map(([, id]) => id));
  const left = text.replace(/<w:commentRange\w+ w:id="(\d+)"\/>/g, (mark, id) => (signs.has(id) ? mark : ""));
  writeFileSync(output, await zip.file("word/document.xml", left).generateAsync({ type: "uint8array" }));
}
