import path from "node:path";
import { runProgram } from "./child-program.ts";

const ENGINE_NAMES = ["pro", "pro-pdf", "docling"];
const NOT_INSTALLED = 3;
/** Leaves the reader that takes over enough of the script's 180 s. */
const LIMIT_MS = 120_000;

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
  const options = { cwd: path.dirname(process.execPath), limitMs: LIMIT_MS };
  const run = await runProgram(python, ["-c", PROGRAM, path.resolve(filePath)], options);
  if (run.status === 0) return run.output.trim();
  if (run.status !== NOT_INSTALLED) console.error(`The layout converter failed: ${run.complaint}`);
  return "";
}
