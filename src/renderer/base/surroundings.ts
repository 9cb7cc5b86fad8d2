import { ownText, requestIn } from "../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../shared/records/index.ts";
import { type Direction, directionOfMost, hasReversedWord } from "../../shared/text-direction/index.ts";
import { type PageState, store, workspaceFolderOf } from "./store.ts";
import { isRtl } from "./texts/index.ts";

/** Of the conversation that is being drawn, or else of the one on screen. Such lists are replaced, never changed. */
let messages: readonly ConversationMessage[] = [];
const directions = new WeakMap<typeof messages, Direction | undefined>();

/** How the texts run among which one is drawn. A German line of Arabic names can't tell that by itself. */
export function directionAround(): Direction {
  if (!directions.has(messages))
    directions.set(messages, directionOfMost(messages.map((one) => requestIn(ownText(one)))));
  return directions.get(messages) ?? readersDirection();
}

/** Where relative pictures and links in what the agent wrote lead, and from where on it shows its paths. */
export const folderAround = (): string => workspaceFolderOf(drawnId ?? store.get("activeSessionId") ?? "");

let drawnId: string | null = null;

/** Lets what is drawn go with the messages around it, as later on all does that belongs to the conversation on screen. */
export function drawAmong(
  { sessionId, committedMessages }: { sessionId: string; committedMessages: typeof messages },
  draw: () => void,
): void {
  const before = messages;
  messages = committedMessages;
  drawnId = sessionId;
  try {
    draw();
  } finally {
    drawnId = null;
    if (sessionId !== store.get("activeSessionId")) messages = before;
  }
}

let known: { projects: PageState["projects"]; direction: Direction } | null = null;

/** Before a conversation tells, its reader's languages do, or what the others are called: not every system speaks Arabic. */
function readersDirection(): Direction {
  if (isRtl() || navigator.languages.some(isFromRight)) return "rtl";
  const projects = store.get("projects");
  if (known?.projects !== projects) {
    const titles = projects.flatMap(({ sessions }) => sessions.map(({ title }) => title));
    const reversed = titles.filter(hasReversedWord);
    const arabic = reversed.filter((title) => !/\p{sc=Latin}/u.test(title));
    known = { projects, direction: arabic.length > titles.length - reversed.length ? "rtl" : "ltr" };
  }
  return known.direction;
}

const isFromRight = (language: string) =>
  /^(?:Arab|Hebr)$/.test(new Intl.Locale(language).maximize().script ?? "");
