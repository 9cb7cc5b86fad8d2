import { execFile } from "node:child_process";
import path from "node:path";

const ENGINE_NAMES = ["pro", "pro-pdf", "docling"];
const NOT_INSTALLED = 3;
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

const PROGRAM = `
import importlib.util, sys
if not importlib.util.find_spec("docling"): sys.exit(${NOT_INSTALLED})
from docling.document_converter import DocumentConverter
sys.stdout.buffer.write(DocumentConverter().convert(sys.argv[1]).document.export_to_markdown().encode())
`;

/** The Markdown of the "pro-pdf" pack's converter, when `TOVIX_PDF_ENGINE` asks for it. Empty when it gives none. */
export async function convertWithLayoutEngine(filePath: string): Promise<string> {
  if (!ENGINE_NAMES.includes(process.env.TOVIX_PDF_ENGINE?.toLowerCase() ?? "")) return "";
  const python = process.platform === "win32" ? "python" : "python3";
  // Python imports from its working folder first, which must not be a stranger's.
  const options = { cwd: path.dirname(process.execPath), maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
  return await new Promise((resolve) => {
    execFile(python, ["-c", PROGRAM, path.resolve(filePath)], options, (error, markdown, complaint) => {
      if (error && error.code !== NOT_INSTALLED && error.code !== "ENOENT")
        console.error(`The layout converter failed: ${complaint.trim() || error.message}`);
      resolve(error ? "" : markdown.trim());
    });
  });
}
