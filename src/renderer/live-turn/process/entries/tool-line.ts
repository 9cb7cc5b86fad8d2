import ban from "lucide-static/icons/ban.svg?raw";
import check from "lucide-static/icons/check.svg?raw";
import minus from "lucide-static/icons/minus.svg?raw";
import shield from "lucide-static/icons/shield.svg?raw";
import alert from "lucide-static/icons/triangle-alert.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import { KEPT_PRIVATE_NAME } from "../../../../shared/engine-plugins/index.ts";
import { el, hasText, icon, labelledLine, t } from "../../../base/index.ts";
import { classifyToolCategory } from "../../model/index.ts";
import { isNotRun } from "../model/entries.ts";

/** What the one line of a tool says. */
export interface ToolLine {
  name: string;
  /** What the call is about, as "Read /desk/plan.pdf". */
  preview: string;
  status: string;
  statusLabel: string;
  /** How long it took, as " · 1.2s". */
  duration: string;
}

const SEPARATOR = " · ";

export function createToolSummary(): HTMLElement {
  const summary = el("summary", "assistant-tool-summary");
  const head = el("div", "assistant-tool-row-head");
  head.append(
    el("span", "assistant-tool-mark", { "aria-hidden": "true" }),
    el("span", "assistant-tool-command"),
    el("span", "assistant-tool-status"),
  );
  summary.append(head);
  return summary;
}

/** Brings a row's line up to date. What already says the same is not touched. */
export function writeToolLine(row: HTMLElement, line: ToolLine): void {
  const [mark, command, status] = row.querySelector(".assistant-tool-row-head")?.children ?? [];
  const isNewStatus = row.dataset.status !== line.status;
  if (mark && isNewStatus) {
    row.dataset.status = line.status;
    mark.replaceChildren(...markOf(line.status));
  }
  if (command instanceof HTMLElement && (isNewStatus || command.title !== line.preview)) {
    command.title = line.preview;
    command.replaceChildren(...commandPieces(line));
  }
  if (status) writeToolStatus(status, line.statusLabel, line.duration);
}

/** Answers whether the status said something else before. */
export function writeToolStatus(status: Element, label: string, duration: string): boolean {
  if (status.textContent === label + duration) return false;
  const time = duration.slice(SEPARATOR.length);
  status.replaceChildren(
    el("span", "assistant-tool-status-word", { textContent: time ? label + SEPARATOR : label }),
    time,
  );
  return true;
}

const MARKS: Readonly<Record<string, string>> = {
  ended: minus,
  replied: minus,
  failed: cross,
  unconfirmed: alert,
  partial: alert,
  waiting: shield,
  checking: shield,
  allowed: shield,
  private: shield,
  stopped: ban,
  notSent: ban,
};

function markOf(status: string): Element[] {
  if (status === "running") return [];
  return [icon(MARKS[status] ?? (isNotRun(status) ? ban : check))];
}

/** The verb in the page's language, then what it is done to: of a file its name, the folder is in the tooltip. */
function commandPieces({ name, preview, status }: ToolLine): (Element | string)[] {
  const end = preview.indexOf(" ");
  const verb = preview.slice(0, end);
  if (end < 0 || !isVerbOf(verb, name)) {
    const textContent = preview === name ? nameInWords(name) : preview;
    const words = el("span", "assistant-tool-words", { dir: "auto" });
    words.append(...labelledLine(textContent));
    return [words];
  }
  const subject = preview.slice(end + 1);
  const code = el("code", "", { dir: "ltr" });
  const isFile = ["read", "write"].includes(classifyToolCategory(name));
  const nameStart = isFile ? Math.max(subject.lastIndexOf("/"), subject.lastIndexOf("\\")) + 1 : 0;
  const rest = subject.slice(nameStart < subject.length ? nameStart : 0);
  const words = el("span", "assistant-tool-verb", {
    textContent: wordFor(verb, tenseOf(status), status === "failed"),
  });
  // The model knows no other name, and the card on which the user was asked has the file's own.
  if (isFile && rest === KEPT_PRIVATE_NAME) return [words, ` ${t("tool.privateFile")}`];
  if (nameStart > 0 && nameStart < subject.length)
    code.append(el("span", "assistant-tool-folder", { textContent: subject.slice(0, nameStart) }));
  // An Arabic name has its ending on the left, as everywhere else.
  code.append(isFile ? el("bdi", "", { textContent: rest }) : rest);
  return [words, " ", code];
}

/** Commands that run the skills for the web search and read as the engine's own tools do. */
const isVerbOf = (verb: string, name: string): boolean =>
  workOf(verb) === workOf(name) || (workOf(name) === "bash" && /^Web(?:Search|Fetch)$/.test(verb));

/** Whatever edits, edits. */
const SAME_WORK: Readonly<Record<string, string>> = {
  multiedit: "edit",
  notebookedit: "edit",
  apply_patch: "edit",
  patch: "edit",
};

const workOf = (name: string): string => SAME_WORK[name.toLowerCase()] ?? name.toLowerCase();

/** Nothing more is known of a call than its tool, mostly since its input is still on its way. */
function nameInWords(name: string): string {
  const keys = [`tool.name.${name.toLowerCase()}`, `tool.kind.${classifyToolCategory(name)}`];
  const key = keys.find(hasText);
  return key ? t(key) : inWords(name);
}

function tenseOf(status: string): string {
  if (isNotRun(status) || status === "stopped") return "tool.asked";
  return status === "running" ? "tool.doing" : "tool.verb";
}

function wordFor(name: string, group: string, hasFailed = false): string {
  const tool = workOf(name);
  // A command that failed did run; a file that could not be changed was not.
  const key = hasFailed && hasText(`tool.failed.${tool}`) ? `tool.failed.${tool}` : `${group}.${tool}`;
  const word = t(key);
  return word === key ? inWords(name) : word;
}

/** A tool of a stranger's server has no words here, but its name mostly consists of some. */
const inWords = (name: string): string => name.replace(/_+/g, " ");
