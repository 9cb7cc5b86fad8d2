/*
 * Asks a vision model to describe one picture and prints the words. Settings are gathered from the
 * environment and two `.env` files, then the arguments name the picture and the question, and a
 * chat request carries both. Every failure along the way is thrown and ends in one place, where it
 * is reported and the run is marked as failed.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { isPlainRecord } from "../../shared/values/index.ts";
import {
  baseSetting,
  type Command,
  type Environment,
  errorText,
  type HttpAnswer,
  inLanguage,
  jsonPost,
  ScriptFailure,
  send,
  setting,
  type Terminal,
  valuesAt,
} from "../base/index.ts";

const DEFAULT_BASE_URL = "https://dashscope.aliyuncs.com/compatible-mode/v1";
const DEFAULT_MODEL = "qwen-vl-max";
/**
 * The first name comes first within one source, but a source that has either key wins over the
 * later sources.
 */
const KEY_NAMES = ["VISION_API_KEY", "DASHSCOPE_API_KEY"];

/**
 * The names must be in small letters, because the lookup lowers the model name first. A name that
 * is not listed is sent as it was written.
 */
const EARLIER_MODEL_NAMES: ReadonlyMap<string, string> = new Map([
  ["qwen3.7-plus", DEFAULT_MODEL],
  ["qwen3.7-max", DEFAULT_MODEL],
  ["qwen3.7-flash", "qwen3-vl-flash"],
]);

/** Turns a picture into words, for a model that cannot see. */
export const describeImage: Command = async (terminal) => {
  try {
    terminal.print(`${await describe(terminal)}\n`);
  } catch (error) {
    const isLate = error instanceof Error && error.name === "TimeoutError";
    const reason = isLate ? inLanguage(terminal, "API timed out", "API 请求超时") : errorText(error);
    const failure = inLanguage(terminal, "The picture could not be described", "识图失败");
    // A `ScriptFailure` already holds a complete message, such as the usage text, so it is shown
    // without the prefix.
    terminal.report(error instanceof ScriptFailure ? error.message : `${failure}: ${reason}`);
    terminal.markFailed();
  }
};

async function describe(terminal: Terminal): Promise<string> {
  // Settings come before arguments, so a missing key is reported even when the picture is missing
  // too.
  const { key, base, model } = readSettings(terminal);
  const { image, question } = readArguments(terminal.args);
  if (!image) {
    const name = path.basename(terminal.script);
    const usage = inLanguage(
      terminal,
      `Usage: ${name} <picture> [question]\n       ${name} --url <address> [question]`,
      `用法: ${name} <图片路径> [问题]\n      ${name} --url <图片链接> [问题]`,
    );
    throw new ScriptFailure(usage);
  }
  const url = "link" in image ? image.link : dataUrlOf(path.resolve(terminal.cwd, image.file), terminal);
  const asked =
    question || inLanguage(terminal, "Describe this picture in detail.", "请详细描述这张图片的内容。");
  const content = [
    { type: "image_url", image_url: { url } },
    { type: "text", text: asked },
  ];
  const body = { model, messages: [{ role: "user", content }], stream: false, max_tokens: 1024 };
  return descriptionOf(terminal, await send(jsonPost(`${base}/chat/completions`, key, body)));
}

/** The address comes from where the key comes from: a `.env` in a cloned folder must not redirect the user's key. */
function readSettings(terminal: Terminal) {
  const { env, cwd, script } = terminal;
  // The order sets the precedence: the environment, then the working folder, then the folder of
  // the script.
  const sources = [
    env,
    ...[cwd, path.dirname(script)].map((folder) => readDotenv(path.join(folder, ".env"))),
  ];
  const account = sources.find((source) => setting(source, ...KEY_NAMES));
  if (!account)
    throw new ScriptFailure(
      inLanguage(
        terminal,
        "Set the environment variable VISION_API_KEY or DASHSCOPE_API_KEY.",
        "请设置 VISION_API_KEY 或 DASHSCOPE_API_KEY 环境变量。",
      ),
    );
  // Unlike key and address, the model may come from any source, and the first one that names it
  // wins.
  const model = sources.map((source) => setting(source, "VISION_MODEL")).find(Boolean) ?? DEFAULT_MODEL;
  return {
    key: setting(account, ...KEY_NAMES),
    base: baseSetting(account, "DASHSCOPE_BASE_URL") || DEFAULT_BASE_URL,
    model: EARLIER_MODEL_NAMES.get(model.toLowerCase()) ?? model,
  };
}

function readDotenv(file: string): Environment {
  try {
    // A line such as `export VISION_MODEL="qwen-vl-max"` gives the name VISION_MODEL and the value
    // without its quotes. When a name occurs twice, the last line counts.
    const lines = readFileSync(file, "utf8").matchAll(
      /^[ \t]*(?:export )?(\w+)[ \t]*=[ \t]*(["']?)(.*?)\2[ \t]*$/gm,
    );
    return Object.fromEntries([...lines].map(([, name, , value]) => [name, value]));
  } catch {
    // Most folders have none, and in some it is a folder.
    return {};
  }
}

/**
 * In `a.png --fast what is it` the file is "a.png", the unknown flag is skipped and the question
 * is "what is it". A link given by `--url` replaces a picture named before it, and `--url` with
 * nothing behind it is skipped like any other flag.
 */
function readArguments(args: readonly string[]) {
  let image: { link: string } | { file: string } | undefined;
  const words: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const [argument = "", next] = args.slice(index);
    if (argument === "--url" && next) {
      image = { link: next };
      index++;
    } else if (argument.startsWith("--")) continue;
    else if (image) words.push(argument);
    else image = { file: argument };
  }
  return { image, question: words.join(" ") };
}

function dataUrlOf(file: string, terminal: Terminal): string {
  if (!existsSync(file))
    throw new Error(inLanguage(terminal, `No such file: ${file}`, `文件不存在: ${file}`));
  // The type is judged by the name alone: "A.PNG" gives "png", and any other ending gives "jpeg".
  const subtype = /\.(png|gif|webp|bmp)$/.exec(file.toLowerCase())?.[1] ?? "jpeg";
  return `data:image/${subtype};base64,${readFileSync(file, "base64")}`;
}

function descriptionOf(terminal: Terminal, { ok, status, body }: HttpAnswer): string {
  // The body is cut to 300 characters, so a long error page does not flood the report.
  if (!ok) throw new Error(`API ${status}: ${body.toString().slice(0, 300)}`);
  let answer: unknown;
  try {
    answer = JSON.parse(body.toString());
  } catch {
    throw new Error(
      inLanguage(terminal, "API sent an answer that could not be read", "API 返回了无法解析的识别响应"),
    );
  }
  // Only the first choice is read.
  const description = wordsOf(valuesAt(answer, "choices.*.message.content")[0]);
  if (!description)
    throw new Error(inLanguage(terminal, "API sent an empty description", "API 返回了空的图片识别内容"));
  return description;
}

/**
 * Content may be a text, a list of parts or a record, so this calls itself until it reaches text.
 * The list `["a", {text: " b "}, {}]` gives "a" and "b" on two lines, since the empty record
 * yields nothing and is dropped.
 */
function wordsOf(content: unknown): string {
  if (typeof content === "string") return content.trim();
  if (Array.isArray(content)) return content.map(wordsOf).filter(Boolean).join("\n");
  return isPlainRecord(content) ? wordsOf(content.text ?? content.content) : "";
}
