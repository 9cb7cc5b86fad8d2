/* The one place from which raw personal data leaves this process: the pages go to the vision model. */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { ModelConnection } from "../../../shared/model-question/index.ts";
import { type LooseRecord, listOf, parseJsonObject, textOf } from "../../../shared/values/index.ts";
import {
  askModel,
  type Environment,
  errorText,
  modelConnectionOf,
  runProgram,
  type Terminal,
} from "../../base/index.ts";
import { CaseFailure } from "../case-command.ts";
import { EXTRACTION_PROMPT } from "./prompt.ts";

const MAX_PAGES = 20;
const VISION_TIMEOUT_MS = 180_000;

interface Pages {
  /** In base64. */
  readonly images: readonly string[];
  readonly pagesNotRead: number;
}

export async function readScan(
  input: LooseRecord,
  terminal: Terminal,
): Promise<{ raw: LooseRecord; pagesNotRead: number }> {
  const model = visionModelOf(terminal.env);
  const { images, pagesNotRead } = await pagesOf(input, terminal);
  const raw = parseCaseJson(await callVision(model, images));
  if (!raw) throw new CaseFailure("EXTRACT_FAILED", "视觉模型未返回可解析的病例 JSON（不编造）。");
  return { raw, pagesNotRead };
}

function visionModelOf(env: Environment): ModelConnection {
  const model = modelConnectionOf(env, "TOVIX_VISION_MODEL");
  if (model) return model;
  throw new CaseFailure(
    "MODEL_UNAVAILABLE",
    "需要本地/院内视觉模型 (ANTHROPIC_BASE_URL / token / TOVIX_VISION_MODEL)。",
  );
}

async function pagesOf({ imagePaths, pdfPath }: LooseRecord, terminal: Terminal): Promise<Pages> {
  const files = listOf(imagePaths).map((file) => path.resolve(terminal.cwd, String(file)));
  if (files.length) return loadPages(files);
  if (textOf(pdfPath)) return renderPdfToPngs(path.resolve(terminal.cwd, textOf(pdfPath)), terminal);
  throw new CaseFailure("BAD_INPUT", "需要 pdfPath 或 imagePaths 或 preExtracted。");
}

async function loadPages(files: readonly string[]): Promise<Pages> {
  try {
    const images = await Promise.all(files.slice(0, MAX_PAGES).map((file) => readFile(file, "base64")));
    return { images, pagesNotRead: files.length - images.length };
  } catch (error) {
    throw new CaseFailure("VISION_FAILED", errorText(error));
  }
}

/** The pictures lie in an owner-only folder, which is gone before the long wait for the model begins. */
async function renderPdfToPngs(pdf: string, terminal: Terminal): Promise<Pages> {
  const folder = await mkdtemp(path.join(tmpdir(), "case-pages-"));
  try {
    const run = await runProgram(terminal, "pdftoppm", ["-png", "-r", "150", pdf, path.join(folder, "page")]);
    const names = run.ok ? (await readdir(folder)).sort() : [];
    if (names.length) return await loadPages(names.map((name) => path.join(folder, name)));
    // Its own words tell a missing program from a missing or damaged file.
    const said = run.stderr.trim().slice(-200);
    throw new CaseFailure(
      "PDF_RENDER_UNAVAILABLE",
      `未找到 pdftoppm(poppler)，请安装或改传 imagePaths。（${said}）`,
    );
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

async function callVision(model: ModelConnection, pictures: readonly string[]): Promise<string> {
  try {
    const options = { timeoutMs: VISION_TIMEOUT_MS, calledAs: "vision" };
    return await askModel(model, { user: EXTRACTION_PROMPT, pictures }, options);
  } catch (error) {
    throw new CaseFailure("VISION_FAILED", errorText(error));
  }
}

/** Models wrap their JSON in prose or in a fenced block. An empty record is no case. */
function parseCaseJson(answer: string): LooseRecord | null {
  const record = parseJsonObject(answer);
  return record && Object.keys(record).length ? record : null;
}
