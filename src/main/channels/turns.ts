import { existsSync } from "node:fs";
import { z } from "zod";
import {
  assistantMembers,
  type Refusal,
  type RetryAnswer,
  type SendAnswer,
} from "../../shared/channels/index.ts";
import type { Attachment } from "../../shared/records/index.ts";
import { textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { keepSentCopies } from "../files/index.ts";
import type { DraftRequest, DraftResult } from "../schedules/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import type { SendOptions, SendResult } from "../turn/index.ts";
import type { ChannelContext } from "./context.ts";
import {
  chosenIntent,
  ensureCharacterAuthoringAvailable,
  type RoutingContext,
  resolveEngineRouting,
} from "./message-routing.ts";
import { fields, optionalText, record, serve, text } from "./serve.ts";

export interface ScheduleDrafts {
  /** Whether it is worth asking a model about a message. By its words alone, at once. */
  looksLikeScheduledTaskIntent(text: string, files: readonly Attachment[]): boolean;
  /** Reads a text that was written to be scheduled. Asks a model, which takes seconds. */
  parseDraftSmart(request: DraftRequest): Promise<DraftResult>;
}

export interface TurnChannelContext extends ChannelContext, Omit<RoutingContext, "engine"> {
  readonly scheduleDrafts: ScheduleDrafts;
}

const sendRequest = fields({
  text,
  files: z
    .array(record)
    .nullish()
    .transform((files): Attachment[] => files ?? []),
  sessionId: text,
  // Not an empty list: the ledger keeps the files that are shown, and a waiting message would lose all of them.
  displayFiles: z
    .array(record)
    .nullish()
    .transform((files): Attachment[] | null => (files?.length ? files : null)),
  characterAuthoringKind: optionalText,
  characterWorldsAdjustmentHandle: optionalText,
  modelSelection: record.nullish().transform((selection) => selection ?? null),
});
const retryRequest = fields({
  sessionId: text,
  characterAuthoringKind: optionalText,
  characterWorldsAdjustmentHandle: optionalText,
});
type SendRequest = z.output<typeof sendRequest>;

/** What the turns answer, or why the message did not come to them. */
type Sent = SendResult | Refusal;

const NO_SESSION_ID: Refusal<"SESSION_ID_REQUIRED"> = { ok: false, error: "SESSION_ID_REQUIRED" };
const NO_SESSION: Refusal<"NO_SESSION"> = { ok: false, error: "NO_SESSION" };

/** How messages reach the turns of their conversations. */
export function registerSendChannels(context: TurnChannelContext): void {
  const { channels } = context.shell;
  const { turns } = context;

  /** Finds the conversation, and puts its ids beside whatever the turns answer. */
  const sending =
    (send: (session: SessionRecord, message: SendRequest) => Promise<Sent>) =>
    async (message: SendRequest): Promise<SendAnswer> => {
      if (!message.sessionId) return NO_SESSION_ID;
      const session = context.sessions.findById(message.sessionId);
      if (!session) return NO_SESSION;
      const unavailable = refuseMissingFiles(message.files);
      if (unavailable) return unavailable;
      // Beforehand: the draft lets go of them once the message is written down, long before there is an answer.
      keepCopies(session.id, message.files);
      const answer = await send(session, message);
      spendAdjustment(context, message, answer);
      const routed = { sessionId: session.id, projectId: session.projectId, ...answer };
      // The page shows the detail where there is one, and an empty one would hide the code.
      if ("detail" in routed && !routed.detail) delete routed.detail;
      return routed;
    };

  /** The options with which a message goes to the engine, or why it can't. */
  const route = async (
    session: SessionRecord,
    message: SendRequest,
  ): Promise<{ readonly ok: true; readonly options: SendOptions } | Refusal> => {
    const routing = await resolveEngineRouting(context, session, message);
    if (!routing.ok) return routing;
    const { engineText, requiredSuccessfulTools } = routing;
    const { displayFiles, modelSelection } = message;
    return { ok: true, options: { displayFiles, engineText, requiredSuccessfulTools, modelSelection } };
  };

  serve(channels, assistantMembers.sendMessage, [sendRequest]).with(
    sending(async (session, message) => {
      const routed = await route(session, message);
      if (!routed.ok) return routed;
      const { text, files } = message;
      // A time in the description of a character is a habit of that character.
      const isForCharacter = chosenIntent(context.characterDrafts, session.id, message);
      const mayAskForSchedule =
        !isForCharacter && context.scheduleDrafts.looksLikeScheduledTaskIntent(text, files);
      const options = { ...routed.options, spawnEngine: true, mayAskForSchedule };
      return turns.sendUserMessage(session.id, text, files, options);
    }),
  );

  serve(channels, assistantMembers.interruptAndSend, [sendRequest]).with(
    sending(async (session, message) => {
      const routed = await route(session, message);
      if (!routed.ok) return routed;
      return turns.interruptAndSend(session.id, message.text, message.files, routed.options);
    }),
  );

  serve(channels, assistantMembers.steerMessage, [sendRequest]).with(
    sending(async (session, message) => {
      const { displayFiles, modelSelection } = message;
      const routing = await resolveEngineRouting(context, session, message);
      if (!routing.ok) return routing;
      const { engineText, requiredSuccessfulTools } = routing;
      if (requiredSuccessfulTools.length === 0) {
        const options = { mode: "steer", displayFiles, modelSelection };
        return turns.sendUserMessage(session.id, message.text, message.files, options);
      }
      // A running turn was not told which tool it must use, so this gets a turn of its own.
      const options = { displayFiles, engineText, requiredSuccessfulTools, modelSelection };
      return turns.sendUserMessage(session.id, message.text, message.files, options);
    }),
  );

  serve(channels, assistantMembers.retryLastMessage, [retryRequest]).with((request) =>
    retry(context, request),
  );
  serve(channels, assistantMembers.getFeatureFlags, []).with(() => ({
    steer: process.env.TOVIX_ENABLE_STEER !== "0",
  }));
}

/** A turn without them would be paid for, and could only say so. The user's own file stands in for its copy. */
function refuseMissingFiles(files: readonly Attachment[]): Refusal<"FILES_UNAVAILABLE"> | null {
  const missing = files.filter(
    ({ path, sourcePath }) => ![path, sourcePath].some((at) => at && existsSync(at)),
  );
  if (missing.length === 0) return null;
  const names = missing.map(({ name, path }) => name || path || "file").join(", ");
  const detail = `Attachments no longer available: ${names}`;
  return { ok: false, error: "FILES_UNAVAILABLE", params: { detail: names }, detail };
}

/** The message goes out, whatever comes of this. */
function keepCopies(sessionId: string, files: readonly Attachment[]): void {
  try {
    keepSentCopies(sessionId, files);
  } catch (error) {
    getLogger("files").warn("attachments of %s not kept: %s", sessionId, errorMessage(error));
  }
}

/** Whether a turn came of a message although it was refused, or may have. */
function hasTurn(
  refusal: Refusal & { readonly turnId?: unknown; readonly outcomeUnknown?: unknown },
): boolean {
  return Boolean(refusal.turnId || refusal.outcomeUnknown);
}

/** A refused message goes back into the composer with its handle, which must work at the next try. */
function spendAdjustment(
  { characterDrafts }: TurnChannelContext,
  { characterWorldsAdjustmentHandle: handle }: z.output<typeof retryRequest>,
  answer: Sent,
): void {
  if (handle && (answer.ok || hasTurn(answer))) characterDrafts.actions.spend(handle);
}

/** A turn that was stopped before its first word is over, and has stored nothing. */
function isAnswered(sessions: TurnChannelContext["sessions"], sessionId: string): boolean {
  const last = sessions.getLastMessage(sessionId);
  if (!last?.turnId || last.role === "assistant") return last?.role === "assistant";
  return Boolean(sessions.turns.getTurnInputByTurnId(sessionId, last.turnId)?.terminalType);
}

async function retry(
  context: TurnChannelContext,
  request: z.output<typeof retryRequest>,
): Promise<RetryAnswer> {
  const { sessions, turns } = context;
  if (!request.sessionId) return NO_SESSION_ID;
  const session = sessions.findById(request.sessionId);
  if (!session) return NO_SESSION;
  const asked = sessions.getLastUserMessage(session.id);
  if (!asked) return { ok: false, error: "NO_USER_MESSAGE" };
  if (!isAnswered(sessions, session.id)) return { ok: false, error: "NOTHING_TO_RETRY" };
  const files = asked.files ?? [];
  const unavailable = refuseMissingFiles(files);
  if (unavailable) return unavailable;
  if (turns.isLastRequestAuthoring(session.id)) {
    // It is repeated as it was routed: its handle is spent, and its words alone may ask for something else.
    const available = await ensureCharacterAuthoringAvailable(context, session);
    return available.ok ? turns.retryLastMessage(session.id) : available;
  }
  const content = textOf(asked.content);
  const routing = await resolveEngineRouting(context, session, { ...request, text: content });
  if (!routing.ok) return routing;
  const { engineText, requiredSuccessfulTools } = routing;
  const answer = await turns.retryLastMessage(session.id, { engineText, requiredSuccessfulTools });
  spendAdjustment(context, request, answer);
  return answer;
}
