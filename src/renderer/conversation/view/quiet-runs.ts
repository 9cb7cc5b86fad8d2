import chevron from "lucide-static/icons/chevron-down.svg?raw";
import { isSilentAnswer, ownText, readTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { el, icon, t } from "../../base/index.ts";
import { turnIdOf } from "./live-model.ts";
import { spanInWords } from "./times.ts";

/*
 * A run that comes every few minutes mostly has nothing to tell. The page shows such runs in a row as one line, which
 * opens to what is stored of them.
 */

export interface QuietRuns extends ConversationMessage {
  readonly quiet: {
    readonly turnIds: readonly string[];
    /** What the runs looked for, in the user's words. */
    readonly awaited: readonly string[];
    /** When the first of them came. The line's own time is that of the latest. */
    readonly since: string;
    readonly isOpen: boolean;
  };
}

export const isQuietRuns = (message: ConversationMessage): message is QuietRuns => "quiet" in message;

type Messages = readonly ConversationMessage[];

/** Whether a message began a scheduled run that has answered, in the next message, that there is nothing to tell. */
export const isQuietRun = (request: ConversationMessage, answer: ConversationMessage | undefined): boolean =>
  request.role === "user" &&
  answer?.role === "assistant" &&
  turnIdOf(request) !== "" &&
  turnIdOf(answer) === turnIdOf(request) &&
  !answer.failed &&
  isSilentAnswer(ownText(answer)) &&
  readTaskPrompt(ownText(request)) !== null;

/** `mayHide` is asked for the answer of each quiet run, since one may have left something to see all the same. */
export function foldQuietRuns(
  messages: Messages,
  openTurns: ReadonlySet<string>,
  mayHide: (answer: ConversationMessage) => boolean,
): Messages {
  const shown: ConversationMessage[] = [];
  let runs: ConversationMessage[] = [];
  const endRow = () => {
    const line = lineOf(runs, openTurns);
    if (line) shown.push(line, ...(line.quiet.isOpen ? runs : []));
    runs = [];
  };
  for (let index = 0; index < messages.length; index += 1) {
    const [message, answer] = messages.slice(index, index + 2);
    if (message && answer && isQuietRun(message, answer) && mayHide(answer)) {
      runs.push(message, answer);
      index += 1;
    } else if (message) {
      endRow();
      shown.push(message);
    }
  }
  endRow();
  return shown;
}

function lineOf(runs: Messages, openTurns: ReadonlySet<string>): QuietRuns | null {
  const requests = runs.filter(({ role }) => role === "user");
  const [first] = requests;
  if (!first) return null;
  const turnIds = requests.map(turnIdOf);
  const awaited = requests.map((request) => {
    const scheduled = readTaskPrompt(ownText(request));
    return scheduled?.onlyIf
      ? t("message.onlyIf", { condition: scheduled.onlyIf })
      : (scheduled?.title ?? "");
  });
  return {
    id: `quiet:${turnIds[0]}`,
    role: "notice",
    timestamp: requests.at(-1)?.timestamp,
    quiet: {
      turnIds,
      awaited: [...new Set(awaited)],
      since: first.timestamp ?? "",
      isOpen: turnIds.some((id) => openTurns.has(id)),
    },
  };
}

/** `current` is the line as it stands on the page: it keeps its place and the focus. */
export function drawQuietRuns(
  { quiet: { turnIds, awaited, since, isOpen }, timestamp }: QuietRuns,
  current: HTMLElement | null,
  toggle: () => void,
): HTMLElement {
  const article = current ?? el("article", "quiet-runs");
  const button =
    article.querySelector("button") ??
    article.appendChild(el("button", "quiet-runs-line", { type: "button" }));
  const count = turnIds.length;
  const what = awaited.join(" · ");
  button.ariaExpanded = String(isOpen);
  button.onclick = toggle;
  button.replaceChildren(
    icon(chevron),
    el("span", "", {
      textContent: count > 1 ? t("message.nothingNewTimes", { count }) : t("message.nothingNew"),
    }),
    el("bdi", "", { textContent: what, title: what }),
    el("time", "", { textContent: spanInWords(since, timestamp) }),
  );
  return article;
}
