/*
 * Puts together the standing instructions for an engine. The guide is read from AGENT.md, gets
 * protocol sections and then hints for the probed model, and at the end has its tool server names
 * shortened where the model calls for it. A guide that cannot be read counts as an empty one, so a
 * conversation still gets the protocols. The probe text stops after the protocols, and sub-agents
 * get a prompt of their own that does not use the guide.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { CHANGING_GUIDANCE_MARK } from "../../../shared/engine-plugins/index.ts";
import { OWN_TOOL_SERVERS } from "../../../shared/turn/index.ts";
import { fieldsOf, parseJson } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { type ProductEnvironment, sessionGuideDir } from "../../config/index.ts";
import { shortServerKey } from "../../tools/index.ts";
import type { ProvisionServices, RunnerExtraOptions } from "./types.ts";

const log = getLogger("runner-pool");

/**
 * These headings are also the marks by which a section is found in a guide. After a change of
 * wording, a guide that carries the old heading would get the section a second time.
 */
const LARGE_INPUT_PROTOCOL_MARKER = "## Large Input Protocol";
const RECIPE_HEADING = "## Tool Protocol (model recipe)";
const LITE_HEADING = "## Execution Protocol (lite support)";

const LARGE_INPUT_LINES = [
  "- Do not read or attach blindly the whole of a large file, a large folder, an unknown binary, a scanned document or any input likely to exceed the context.",
  "- Use tovix_file_intelligence inspect_file first. Then choose by the user's goal and the tools available: sample_file, extract_file_range, index (index_path), query (query_index), or summarize piece by piece.",
  "- State your coverage and cite source locations. Never claim full-file coverage from samples or partial ranges.",
  "- If the file intelligence tools are unavailable or fail, go on with the ordinary tools and say what coverage was possible.",
];
/**
 * Goes only to a model whose findings hold toolCallHint as a real true.
 */
const TOOL_CALL_LINES = [
  "- To use a tool, you MUST invoke it as a NATIVE structured function call through the tool-calling interface. Never describe or write the call as text, XML, or JSON inside your reply.",
  '- Example: to read a file, CALL the tool named read with arguments {"filePath": "/absolute/path"} via a function call — not by writing it out.',
  "- Make one tool call at a time and wait for its result before the next step.",
];
/**
 * Depends on the grade alone, so findings that are missing or unreadable do not take it away.
 */
const LITE_LINES = [
  "- Work one verified step at a time. Call one tool, read its result, then choose the next step.",
  "- Use tovix_tool_broker to discover platform capability before claiming a task is unavailable.",
  "- Keep going until the requested deliverable is verified; report a concrete blocker instead of stopping early.",
];
/**
 * Sub-agents do not see the guide, so the rule on large files is repeated here in short.
 */
const SUBAGENT_LINES = [
  "- Large/unknown files: never read whole files blindly. Use tovix_file_intelligence inspect_file first, then sample/extract/query by goal. State your coverage; never claim full coverage from samples.",
  "- Long-running processes (servers, watchers, background commands): use tovix_process_jobs (job_start with cwd + healthcheck, verify via job_status/job_logs). Short foreground commands stay on normal tools.",
  "- If a tovix_* tool is unavailable or fails, fall back to normal tools and say so — do not block or fabricate results.",
];

/** Above this no file of usual length reaches the limit. */
const SHORT_ANSWER_TOKENS = 8192;
const TOKENS_PER_LINE = 15;
/**
 * Takes effect below 900 tokens, where the division by 15 gives fewer lines than this.
 */
const MIN_ANSWER_LINES = 60;

/**
 * The text that rides every prompt of a conversation. Nothing in it is of one turn, and what changes with the
 * workspace stands last: providers cache what stays the same.
 */
export function buildGuidance(
  sessionId: string,
  extra: RunnerExtraOptions,
  model: { readonly env: ProductEnvironment; readonly grade: string },
  services: ProvisionServices,
): string {
  const guide = readGuide(sessionId, extra);
  // Is -1 when the guide has no changing part. The whole guide then counts as lasting.
  const end = guide.indexOf(CHANGING_GUIDANCE_MARK);
  // Protocols and hints must go in ahead of the mark. Added at the end, they would stand behind
  // text that changes, and a provider's cache could not reach them.
  const lasting = withProtocols(end < 0 ? guide : guide.slice(0, end), services);
  const told = appendModelRecipeHints(lasting, model.env, model.grade);
  // The changing part starts with its mark, which stays in the text. Names are replaced last, so
  // that the added sections and the changing part are covered as well as the guide.
  return withToolNames(end < 0 ? told : `${told}\n\n${guide.slice(end).trim()}`, model.env);
}

/**
 * Any value other than "1", also "true", leaves the long names.
 */
export const hasShortToolNames = (env: ProductEnvironment) => env.TOVIX_OPENCODE_TOOL_COMPAT === "1";

/** Names our tool servers as the engine does for this model. */
export function withToolNames(text: string, env: ProductEnvironment): string {
  if (!hasShortToolNames(env)) return text;
  // Each pass works on the result of the one before and replaces the key wherever it stands, also
  // inside a longer word.
  return Object.keys(OWN_TOOL_SERVERS).reduce(
    (named, key) => named.replaceAll(key, shortServerKey(key)),
    text,
  );
}

/** The guide as the conversation's turns send it, to probe a model with. Empty while it has none. */
export function readProbeText(sessionId: string, services: ProvisionServices): string {
  const guide = readGuide(sessionId, {});
  // The check for an empty guide has to come first, since the protocols would make a text out of
  // nothing and the caller could no longer tell that there is no guide.
  return guide && withProtocols(guide, services);
}

const withProtocols = (guide: string, services: ProvisionServices) =>
  services.appendProcessJobProtocolGuidance(appendLargeInputProtocolGuidance(guide));

function appendLargeInputProtocolGuidance(guide: string): string {
  if (guide.includes(LARGE_INPUT_PROTOCOL_MARKER)) return guide.trim();
  // The outer trim is for an empty guide, which would otherwise leave two line breaks before the
  // heading.
  return `${guide.trim()}\n\n${section(LARGE_INPUT_PROTOCOL_MARKER, LARGE_INPUT_LINES)}`.trim();
}

function readGuide(sessionId: string, { configDir }: RunnerExtraOptions): string {
  try {
    // An empty configDir counts as none, and the session's own folder is used.
    const file = path.join(configDir || sessionGuideDir(sessionId), "AGENT.md");
    // A missing file is an ordinary case and is not logged. Only a failed read gets to the warning
    // below.
    return existsSync(file) ? readFileSync(file, "utf8") : "";
  } catch (error) {
    log.warn("no guide for session %s: %s", sessionId, errorMessage(error));
    return "";
  }
}

/** Adds what the probed model needs to be told. Whatever the guide says already is not said again. */
export function appendModelRecipeHints(guidance: string, env: ProductEnvironment, grade: string): string {
  const base = guidance.trim();
  // A blank guide gets no hints, for these would then pass as the guide itself.
  if (!base) return guidance;
  const recipes = recipeLines(env.TOVIX_MODEL_RECIPES);
  const appendices = [
    ...(recipes.length && !base.includes(RECIPE_HEADING) ? [section(RECIPE_HEADING, recipes)] : []),
    ...(grade === "lite" && !base.includes(LITE_HEADING) ? [section(LITE_HEADING, LITE_LINES)] : []),
  ];
  // The trimmed text is used only when something is added. Otherwise the caller gets the string
  // back unchanged, with its outer spaces.
  return appendices.length ? [base, ...appendices].join("\n\n") : guidance;
}

/**
 * Findings count only in their exact type: the text "true" is no hint, and a ceiling must be a
 * number above 0 and no higher than 8192. A ceiling of 9000 therefore adds no line.
 */
function recipeLines(text: string | undefined): string[] {
  const recipes = fieldsOf(parseJson(text));
  const ceiling = recipes.outputTokenCeiling;
  const isShort = typeof ceiling === "number" && ceiling > 0 && ceiling <= SHORT_ANSWER_TOKENS;
  return [
    ...(recipes.toolCallHint === true ? TOOL_CALL_LINES : []),
    ...(isShort ? [outputCeilingLine(ceiling)] : []),
  ];
}

function outputCeilingLine(tokens: number): string {
  // For 4096 tokens, 4096 / 15 is 273.07, which is told as 273 lines.
  const lines = Math.max(MIN_ANSWER_LINES, Math.floor(tokens / TOKENS_PER_LINE));
  return `- Your single-response output ceiling is about ${tokens} tokens (~${lines} lines of code/text). Any file longer than that MUST be written in chunks: write the skeleton or first section, then APPEND the rest with edit calls — never attempt it in one write.`;
}

/** What sub-agents are told instead of the guide. Without a persona they keep the engine's own. */
export function buildSubagentPrompt(services: ProvisionServices): string {
  try {
    const persona = services.buildAgentSubagentPersona();
    // A blank persona must stay blank, since with the hints added it would replace the engine's
    // own. The switch is read from the environment of this process, not from the model's.
    if (process.env.TOVIX_SUBAGENT_PROTOCOL_HINTS === "0" || !persona.trim()) return persona;
    return `${persona.trim()}\n\n${section("## Tool Protocol (compact)", SUBAGENT_LINES)}`;
  } catch (error) {
    log.warn("opencode subagent persona unavailable: %s", errorMessage(error));
    return "";
  }
}

/**
 * Stands last although functions above use it: they run only after the module has loaded, when
 * this constant is set. The empty string puts a blank line between heading and list.
 */
const section = (heading: string, lines: readonly string[]) => [heading, "", ...lines].join("\n");
