/* What makes the folder a skill: its guide, its manifest, its routing examples and its log. */
import type { SpecAction, WebSystemSpec } from "../model/index.ts";
import {
  actionName,
  type DerivedAction,
  type Evidence,
  EXECUTOR_SCRIPT,
  GENERATED_BY,
  intentsOf,
  isHighRisk,
  type Operations,
} from "../model/maps/index.ts";
import guideTemplate from "./skill-guide.md?raw";

/** The skill manager replaces each with the absolute path in the installed skill. */
const PLACEHOLDERS = {
  "{{WEB_SYSTEM_EXECUTOR}}": EXECUTOR_SCRIPT,
  "{{WEB_SYSTEM_AUTORUN}}": "scripts/autorun_web_task.cjs",
  "{{WEB_SYSTEM_SESSION_CAPTURE}}": "scripts/capture_session.cjs",
  "{{WEB_SYSTEM_AUTH_RECIPE}}": "scripts/learn_auth_recipe.cjs",
  "{{WEB_SYSTEM_PLAYBOOK}}": "web-system-playbook.json",
  "{{WEB_SYSTEM_CAPABILITY_MAP}}": "capability-map.json",
  "{{WEB_SYSTEM_API_MAP}}": "api-map.json",
  "{{WEB_SYSTEM_RISK_POLICY}}": "risk-policy.json",
  "{{WEB_SYSTEM_HEALTH}}": "health.json",
  "{{WEB_SYSTEM_PROFILE}}": "system-profile.json",
};

/**
 * Joins lines with a single space and takes the blanks around each break along: "Orders \n  List"
 * becomes "Orders List". Blanks within a line stay as they are.
 */
const oneLine = (text: string) => text.replace(/\s*[\n\r\u0085\u2028\u2029]\s*/g, " ").trim();

/**
 * A colon before a blank would begin a mapping, and a # after one a comment. A JSON string is also
 * a quoted YAML string, so its escapes hold there.
 */
const yamlText = (text: string) => (/:\s|\s#|\p{Cc}/u.test(text) ? JSON.stringify(text) : text);

/**
 * An empty value gets quotes too, or the flag before it would take the next word. Within single
 * quotes a quote can't be escaped, so it closes them, stands escaped and opens them again: it's
 * becomes 'it'\''s'.
 */
const shellQuote = (value: string) =>
  /^[\w./:@%+=,-]+$/.test(value) ? value : `'${value.replaceAll("'", "'\\''")}'`;

/** Only where a file of the skill is meant: "/api/health.json" is an address of the system. */
function withPlaceholders(text: string): string {
  // The order matters: the first step puts the script's path in quotes, and the second then finds
  // it there. "node scripts/capture_session.cjs" ends as "{{NODE_BIN}}"
  // "{{WEB_SYSTEM_SESSION_CAPTURE}}", each in its own quotes.
  return text
    .replace(/\bnode (scripts\/\w+\.cjs)/g, '"{{NODE_BIN}}" "$1"')
    .replace(/(?<![\w/.-])[\w/-]+\.(?:json|cjs)\b/g, (name) => {
      // The whole match must equal a listed file, so "old/health.json" stays as written.
      return Object.entries(PLACEHOLDERS).find(([, file]) => file === name)?.[0] ?? name;
    });
}

/**
 * The backslash at each line's end keeps the flags one shell command. Each allowed domain repeats
 * its flag.
 */
function captureFlags({ baseUrl, id, allowedDomains }: WebSystemSpec): string {
  return [
    `--base-url ${shellQuote(oneLine(baseUrl))}`,
    `--system-id ${id}`,
    ...allowedDomains.map((domain) => `--allow-domain ${shellQuote(oneLine(domain))}`),
  ].join(" \\\n  ");
}

function actionRow({ action, strategy }: DerivedAction): string {
  const cells = [
    action.name,
    action.risk,
    action.confirmation,
    strategy.preferred,
    intentsOf(action).join(" / "),
  ];
  // A bar in a title would begin another cell, and a line break would end the row.
  return `| ${cells.map((cell) => oneLine(cell).replaceAll("|", "\\|")).join(" | ")} |`;
}

/**
 * Each entry is made one line before the join, so a break inside a step can't begin a heading or
 * another list item. The empty entries stay as blank lines, and an action without an entry gets no
 * line for it.
 */
function actionBlock({ id, name, risk, confirmation, entry, steps }: SpecAction): string {
  return [
    `### ${name}`,
    "",
    `- id: \`${id}\``,
    `- risk: \`${risk}\``,
    `- confirmation: \`${confirmation}\``,
    ...(entry ? [`- entry: ${entry}`] : []),
    "",
    "Steps:",
    "",
    ...steps.map((step, index) => `${index + 1}. ${step}`),
  ]
    .map(oneLine)
    .join("\n");
}

/** Page titles end up in these texts, so none of them may begin a line of its own. */
export function buildSkillMd({ spec }: Evidence, { actions }: Operations): string {
  const description = `Use when the user asks Tovix to operate ${oneLine(spec.systemName)} for the learned actions in this workspace. Requires the existing logged-in browser/session and keeps all write/destructive actions behind confirmation.`;
  const texts: Record<string, string> = {
    id: spec.id,
    description: yamlText(description),
    name: oneLine(spec.name),
    summary: withPlaceholders(oneLine(spec.summary)),
    baseUrl: oneLine(spec.baseUrl),
    allowedDomains: spec.allowedDomains.map((domain) => `\`${oneLine(domain)}\``).join(", "),
    captureFlags: captureFlags(spec),
    actionRows: actions.map(actionRow).join("\n"),
    actionDetails: withPlaceholders(spec.actions.map(actionBlock).join("\n\n")),
  };
  // One pass with a function: a mark inside an inserted text isn't filled again, and "$&" in a
  // title stays as it is. A mark without a text remains visible in the guide.
  return guideTemplate.replace(/«(\w+)»/g, (mark, name: string) => texts[name] ?? mark);
}

/**
 * One high-risk action makes the whole skill high; otherwise it is medium, even with no actions.
 * The placeholders are the same table that the guide's texts are rewritten with, so both change
 * together.
 */
export function buildManifest({ id, name, systemName, actions }: WebSystemSpec) {
  return {
    schemaVersion: 1,
    id,
    name,
    description: `${systemName} workspace web automation skill generated from a reviewed page/action map.`,
    version: "1.0.0",
    minAppVersion: "0.1.48",
    runtime: "none",
    category: "workspace",
    categoryLabel: "工作区技能",
    publisher: "Workspace",
    origin: "workspace",
    workspaceOnly: true,
    placeholders: PLACEHOLDERS,
    generatedBy: GENERATED_BY,
    capabilityLayer: "workflow",
    riskLevel: actions.some(isHighRisk) ? "high" : "medium",
    permissions: { network: true, filesystem: "workspace", subprocess: "workspace" },
  };
}

/**
 * Gives one line for each utterance, so an action with three intents gives three lines with the
 * same action, risk and confirmation. JSON escapes line breaks inside an utterance, which keeps
 * each example on its line. Without examples the text is empty.
 */
export function buildExamplesJsonl({ actions }: WebSystemSpec): string {
  const examples = actions.flatMap((action) => {
    const { risk, confirmation } = action;
    return intentsOf(action).map((utterance) => ({
      schemaVersion: 1,
      utterance,
      action: actionName(action),
      risk,
      confirmation,
    }));
  });
  return examples.map((example) => `${JSON.stringify(example)}\n`).join("");
}

/**
 * The time comes with the evidence, not from a clock here, so equal input gives an equal log. The
 * counts of pages and candidates appear only when there was a scan.
 */
export function buildChangeLog({ spec, scan, at }: Evidence) {
  const summary = scan
    ? `Generated learned skill from action spec and read-only scan (${scan.pages.length} pages, ${scan.actionCandidates.length} action candidates).`
    : "Generated system profile, page map, domain model, action playbook, risk policy, examples, and workspace skill.";
  return {
    schemaVersion: 1,
    systemId: spec.id,
    entries: [{ at, type: "initial-skill", source: "web-system-spec.json", summary }],
  };
}
