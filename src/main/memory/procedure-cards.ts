import { randomBytes } from "node:crypto";
import { requestIn } from "../../shared/conversation/index.ts";
import type { ToolRecord } from "../../shared/records/index.ts";
import { readToolInput } from "../../shared/turn/index.ts";
import {
  fieldsOf,
  firstText,
  firstUnits,
  type LooseRecord,
  oneLine,
  recordsOf,
} from "../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument, redactSecrets } from "../base/index.ts";
import { intentOverlapScore, intentTokens } from "../engine-text/index.ts";
import { Vocabulary } from "../words/index.ts";
import reuseWords from "./reuse-words.json";
import { workspaceStorePath } from "./store-path.ts";

/** The tool calls by which a turn succeeded, for a later turn that carries the same work forward. */
export type ProcedureCard = {
  readonly id: string;
  /** The conversation that it comes from, and is deleted with. */
  readonly sessionId: string;
  readonly title: string;
  readonly steps: readonly string[];
  readonly toolNames: readonly string[];
  readonly createdAt: number;
  readonly uses: number;
  readonly lastUsedAt?: number;
};

export const PROCEDURE_CARDS = "procedure-cards";
const MAX_CARDS_PER_PROJECT = 40;
const MIN_TOOLS_FOR_CARD = 3;
const MAX_STEPS_PER_CARD = 10;
const MAX_TOOL_NAMES = 12;
const MIN_MATCH_SCORE = 3;
const MAX_CONTEXT_CHARS = 800;
const MIN_REQUEST_CHARS = 8;
const TITLE_CHARS = 160;
const DETAIL_CHARS = 60;
/** Of a long request or command only the start counts. Far more than is kept, so that a secret is seen whole. */
const READ_CHARS = 4000;

const SUCCESSFUL = ["done", "completed", "success"];
const CONTINUING_RELATIONS = ["continue", "refine", "correct"];
const EXPLICIT_REUSE = new Vocabulary(reuseWords.zh, reuseWords.en);
const ADVICE =
  "A previously successful procedure for a similar request (advisory: use it as a starting plan, adapt freely, " +
  "skip steps that do not apply):";

const log = getLogger("procedure-cards");

const areCardsOn = () => process.env.TOVIX_PROCEDURE_CARDS !== "0";

/** Cards of earlier versions name no conversation, and would outlive theirs: they count as none. */
function isCard(stored: LooseRecord): stored is ProcedureCard {
  const { id, sessionId, title, steps, createdAt, uses } = stored;
  const hasTexts =
    Array.isArray(steps) && [id, sessionId, title, ...steps].every((field) => typeof field === "string");
  return hasTexts && typeof createdAt === "number" && typeof uses === "number";
}

const documentOf = (projectId: string) =>
  new JsonDocument<{ version: 1; cards: ProcedureCard[] }>({
    file: () => workspaceStorePath(PROCEDURE_CARDS, projectId.replaceAll(".", "_")),
    parse(content) {
      const { cards } = fieldsOf(content);
      return Array.isArray(cards) ? { version: 1, cards: recordsOf(cards).filter(isCard) } : undefined;
    },
    isExpendable: true,
  });

export const readCards = (projectId: string): ProcedureCard[] =>
  documentOf(projectId).readOr({ version: 1, cards: [] }).cards;

function writeCards(projectId: string, cards: ProcedureCard[]): boolean {
  try {
    documentOf(projectId).write({ version: 1, cards });
    return true;
  } catch (error) {
    log.warn("procedure card write failed open: %s", errorMessage(error));
    return false;
  }
}

export function forgetProcedureCards(projectId: string, sessionId: string): void {
  const cards = readCards(projectId);
  const others = cards.filter((card) => card.sessionId !== sessionId);
  if (others.length < cards.length) writeCards(projectId, others);
}

/** Secrets go before the cut, which could leave a part of one that no rule knows. */
const harmlessStart = (text: string, length: number): string =>
  firstUnits(oneLine(redactSecrets(firstUnits(text, READ_CHARS))), length);

function labelOf({ name, input = {} }: ToolRecord): string {
  const [command, file] = [readToolInput(input, "command"), readToolInput(input, "filePath")];
  const given = firstText(input.description, command, input.url, file, input.query);
  return [name || "tool", harmlessStart(given, DETAIL_CHARS)].filter(Boolean).join(": ");
}

/** Null when the turn does not qualify, or the card could not be stored. */
export function recordProcedureCardFromTurn(turn: {
  readonly projectId: string;
  readonly sessionId: string;
  readonly userText: string;
  readonly tools: readonly ToolRecord[];
  readonly capabilityGrade?: string;
}): ProcedureCard | null {
  if (!areCardsOn() || turn.capabilityGrade === "lite") return null;
  const title = harmlessStart(requestIn(turn.userText), TITLE_CHARS);
  const calls = turn.tools.filter(({ status = "" }) => SUCCESSFUL.includes(status.toLowerCase()));
  if (title.length < MIN_REQUEST_CHARS || calls.length < MIN_TOOLS_FOR_CARD) return null;
  const createdAt = Date.now();
  const card: ProcedureCard = {
    id: `card_${createdAt.toString(36)}_${randomBytes(3).toString("hex")}`,
    sessionId: turn.sessionId,
    title,
    steps: calls.slice(0, MAX_STEPS_PER_CARD).map(labelOf),
    toolNames: [...new Set(calls.flatMap(({ name }) => name || []))].slice(0, MAX_TOOL_NAMES),
    createdAt,
    uses: 0,
  };
  const touchedAt = (each: ProcedureCard) => each.lastUsedAt ?? each.createdAt;
  const others = readCards(turn.projectId).filter((other) => other.title !== title);
  const cards = [card, ...others].sort((one, other) => touchedAt(other) - touchedAt(one));
  return writeCards(turn.projectId, cards.slice(0, MAX_CARDS_PER_PROJECT)) ? card : null;
}

/** Of cards that match equally well, the one nearer the front. */
function matchProcedureCard(cards: readonly ProcedureCard[], request: string): ProcedureCard | null {
  const tokens = intentTokens(request);
  const scores = cards.map(({ title, steps }) => intentOverlapScore(tokens, [title, ...steps].join("\n")));
  return cards[scores.indexOf(Math.max(MIN_MATCH_SCORE, ...scores))] ?? null;
}

/** A card holds the paths and commands of an old task, so a new task gets one only by asking for it. */
function shouldInjectProcedureCard(request: string, relation: string): boolean {
  return CONTINUING_RELATIONS.includes(relation) || EXPLICIT_REUSE.occursIn(request);
}

/** The advice for a request that carries earlier work forward; empty when no card fits. */
export function buildProcedureCardContext(question: {
  readonly projectId: string;
  readonly text: string;
  readonly relation?: string;
  readonly requireExplicitReuse?: boolean;
  /** The conversation whose own cards alone may be told, since a card has the words of a request. */
  readonly onlyOf?: string;
}): string {
  const { projectId, relation = "new", requireExplicitReuse, onlyOf } = question;
  const request = firstUnits(question.text, READ_CHARS).trim();
  if (!areCardsOn() || request.length < MIN_REQUEST_CHARS) return "";
  if (requireExplicitReuse && !shouldInjectProcedureCard(request, relation)) return "";
  const cards = readCards(projectId);
  const known = onlyOf === undefined ? cards : cards.filter(({ sessionId }) => sessionId === onlyOf);
  const card = matchProcedureCard(known, request);
  if (!card) return "";
  writeCards(
    projectId,
    cards.with(cards.indexOf(card), { ...card, uses: card.uses + 1, lastUsedAt: Date.now() }),
  );
  const steps = card.steps.map((step, index) => `${index + 1}. ${step}`);
  return firstUnits([ADVICE, `Task: ${card.title}`, ...steps].join("\n"), MAX_CONTEXT_CHARS);
}
