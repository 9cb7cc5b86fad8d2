/* The one place from which raw personal data leaves this process: the pages go to the vision model. */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import {
  type LooseRecord,
  listOf,
  parseJson,
  parseJsonObject,
  textOf,
} from "../../../shared/values/index.ts";
import {
  baseSetting,
  type Environment,
  errorText,
  jsonPost,
  runProgram,
  send,
  setting,
  type Terminal,
  textAt,
} from "../../base/index.ts";
import { CaseFailure } from "../case-command.ts";
import { EXTRACTION_PROMPT } from "./prompt.ts";

const MAX_PAGES = 20;
const VISION_TIMEOUT_MS = 180_000;

interface VisionModel {
  readonly url: string;
  readonly key: string;
  readonly model: string;
}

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

function visionModelOf(env: Environment): VisionModel {
  const base = baseSetting(env, "ANTHROPIC_BASE_URL", "TOVIX_MODEL_BASE_URL");
  const key = setting(env, "ANTHROPIC_AUTH_TOKEN", "ANTHROPIC_API_KEY");
  const model = setting(env, "TOVIX_VISION_MODEL", "TOVIX_MODEL", "ANTHROPIC_MODEL");
  if (base && key && model) return { url: `${base}/chat/completions`, key, model };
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

async function callVision({ url, key, model }: VisionModel, images: readonly string[]): Promise<string> {
  const content = [
    { type: "text", text: EXTRACTION_PROMPT },
    ...images.map((image) => ({ type: "image_url", image_url: { url: `data:image/png;base64,${image}` } })),
  ];
  const body = { model, messages: [{ role: "user", content }], temperature: 0, max_tokens: 4000 };
  try {
    // A redirection would carry the scans to a host that nobody chose.
    const answer = await send({ ...jsonPost(url, key, body, VISION_TIMEOUT_MS), redirect: "manual" });
    const text = answer.body.toString();
    if (!answer.ok) throw new Error(`vision ${answer.status}: ${text.slice(0, 200)}`);
    const completion = parseJson(text);
    return completion === undefined ? text : textAt(completion, "choices.*.message.content");
  } catch (error) {
    const reason =
      error instanceof Error && error.name === "TimeoutError" ? "vision timeout" : errorText(error);
    throw new CaseFailure("VISION_FAILED", `${reason} (${url})`);
  }
}

/** Models wrap their JSON in prose or in a fenced block. An empty record is no case. */
function parseCaseJson(answer: string): LooseRecord | null {
  const record = parseJsonObject(answer);
  return record && Object.keys(record).length ? record : null;
}
