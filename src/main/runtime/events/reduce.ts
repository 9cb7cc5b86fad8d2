/*
 * Dispatches engine events by type and completes each result with defaults and a timeline entry.
 * Text, tool and request events go to reducers of their own, while status, usage and endings are
 * built here. The text and tool reducers share the caller's state: `reducePart` notes the type and
 * message of a part before handing it on, and later deltas and removals look these up. Successful
 * ends, failed steps and errors are marked terminal.
 */
import { fieldsOf, firstText, listOf, numberOf } from "../../../shared/values/index.ts";
import { findInstalledGuide } from "../../skills/index.ts";
import { processEvent } from "./process-event.ts";
import { draft, NOTHING, type Reduction } from "./reduction.ts";
import { permissionEffect, questionEffect, resolvedRequest } from "./requests.ts";
import type { GuideCatalogue } from "./skill-fallback.ts";
import { createOpencodeRuntimeState } from "./state.ts";
import {
  endMessage,
  forgetMessage,
  forgetPart,
  reduceMessage,
  reduceTextDelta,
  reduceTextPart,
} from "./text-parts.ts";
import { engineFailureText } from "./texts.ts";
import { announceWriting, reduceToolEvent, reduceToolPart } from "./tool-parts.ts";
import type { OpencodeRuntimeState, ReducedEngineEvent } from "./types.ts";
import { usageCounts } from "./usage.ts";

/** Event types that say nothing about a turn. */
export const SILENT_EVENTS: ReadonlySet<string> = new Set([
  "server.connected",
  "server.heartbeat",
  "session.created",
  "session.updated",
  "session.diff",
  "plugin.added",
  "catalog.updated",
  "integration.updated",
  "reference.updated",
  "text",
  "tool",
  "session.next.model.switched",
  "session.next.agent.switched",
]);

/**
 * Turns one raw event of an engine session into what the turn reports and what the runner must do. The state
 * belongs to the caller: one for each engine session, fed with its events in the order in which they arrive.
 */
export function reduceOpencodeRuntimeEvent(
  event: unknown,
  state: OpencodeRuntimeState = createOpencodeRuntimeState(),
  findGuide: GuideCatalogue = findInstalledGuide,
): ReducedEngineEvent {
  const { type, properties } = fieldsOf(event);
  // An event without a string type counts as silent, so `reduceType` is called only with a string.
  const isSilent = typeof type !== "string" || SILENT_EVENTS.has(type);
  const reduction = isSilent ? NOTHING : reduceType(type, fieldsOf(properties), state, findGuide);
  // Reducers leave out what they do not have. The defaults create new arrays for each event, so
  // results never share one through the frozen `NOTHING`.
  const { drafts = [], effects = [], progress = false, terminal = false } = reduction;
  return {
    drafts,
    effects,
    progress,
    terminal,
    processEvent: processEvent(event, isSilent, effects, drafts),
  };
}

/**
 * Payloads come unchecked from the engine, so each value stays `unknown` until a reader such as
 * `firstText` or `fieldsOf` narrows it.
 */
type Properties = Readonly<Record<string, unknown>>;

function reduceType(
  type: string,
  properties: Properties,
  state: OpencodeRuntimeState,
  findGuide: GuideCatalogue,
): Reduction {
  switch (type) {
    case "message.part.delta":
      return reduceTextDelta(properties, state);
    case "message.part.updated":
      return reducePart(fieldsOf(properties.part), state, findGuide);
    case "message.updated":
      return reduceMessage(properties, state);
    // Role, summary mark and parts are dropped together, so a message that reuses the id starts
    // anew. Words already shown are not withdrawn.
    case "message.removed":
      forgetMessage(properties, state);
      return NOTHING;
    case "message.part.removed":
      forgetPart(firstText(properties.partID), state);
      return NOTHING;

    // These report a call outside the message parts. They work on the same state, so a call that
    // has failed is not closed again by a late success.
    case "session.next.tool.called":
    case "session.next.tool.progress":
    case "session.next.tool.success":
    case "session.next.tool.failed":
      return reduceToolEvent(type, properties, state, findGuide);
    case "session.next.step.ended":
      return finishedStep(properties.tokens, properties.finish, properties.cost);
    case "todo.updated": {
      const id = `todo_${firstText(properties.sessionID, properties.sessionId) || "current"}`;
      return {
        drafts: [draft("todo.updated", { id, todos: [...listOf(properties.todos)] })],
        progress: true,
      };
    }

    case "question.asked":
      return { effects: [questionEffect(properties)], progress: true };
    case "question.replied":
    case "question.rejected": {
      const rejected = type === "question.rejected";
      const requestId = resolvedRequest(properties);
      return { drafts: [draft("user_question.resolved", { requestId, rejected })], progress: true };
    }
    case "permission.asked":
    case "permission.updated": {
      // The effect comes first because `announceWriting` reads it: a call that writes files must
      // be announced before its permission is granted.
      const effect = permissionEffect(properties);
      return { drafts: announceWriting(effect, state), effects: [effect], progress: true };
    }
    case "permission.replied": {
      // Optional answers are copied only if they have the right type. Otherwise the key is absent,
      // since spreading `false` adds nothing. `allow: false` is kept, because the type is tested
      // and not the value.
      const { allow, answer, offlineCall } = properties;
      const resolved = {
        requestId: resolvedRequest(properties),
        ...(typeof allow === "boolean" && { allow }),
        ...(typeof answer === "string" && { answer }),
        // Said by the tool gate alone: the call went away before anybody answered.
        cancelled: properties.cancelled === true,
        ...(typeof offlineCall === "string" && { offlineCall }),
      };
      return { drafts: [draft("permission.resolved", resolved)], progress: true };
    }

    // Being busy is no progress: a turn that reports nothing else runs into its time limit.
    case "busy":
      return { effects: [{ kind: "status", text: "Assistant is working" }] };
    case "step-start": {
      const { title, name, step } = properties;
      const text = firstText(title, name, step) || "Started a work step";
      return { effects: [{ kind: "status", text }], progress: true };
    }
    case "session.next.prompt.admitted":
      return { effects: [{ kind: "status", text: "Prompt admitted" }], progress: true };
    case "session.compacted": {
      const reason = firstText(properties.reason);
      return {
        effects: [{ kind: "context_compacted", reason, ...namedSession(properties) }],
        progress: true,
      };
    }

    // Only this ends a turn well; `session.status` may say "idle" while text is still on its way.
    case "session.idle":
    // `terminal` goes with `complete` here, while a finished step only reports usage and lets the
    // turn go on.
    case "idle":
      return { effects: [{ kind: "complete", code: 0 }], progress: true, terminal: true };
    case "session.next.step.failed":
      return { effects: [failure(properties)], progress: true, terminal: true };
    case "session.error":
    case "message.error":
      // Unlike a failed step, these also say which session and message they concern.
      return {
        effects: [{ ...failure(properties), ...namedSession(properties) }],
        progress: true,
        terminal: true,
      };

    // A request to the model that broke off is made again, and its answer begins anew.
    case "session.status": {
      const status = fieldsOf(properties.status);
      // Other statuses, "idle" among them, neither end the turn nor count as progress.
      if (status.type !== "retry") return NOTHING;
      const retry = {
        kind: "retry",
        message: firstText(status.message),
        at: numberOf(status.next) ?? 0,
      } as const;
      // Closing the open message keeps the new answer from running on from the broken one. No
      // progress is reported, so repeated retries do not pass for work.
      return { drafts: endMessage(state), effects: [retry] };
    }
    // Known types without a result of their own. Falling through to `default` would report them as
    // unknown.
    case "session.deleted":
    case "vcs.branch.updated":
    case "lsp.updated":
    case "server.instance.disposed":
      return NOTHING;
    default:
      return { effects: [{ kind: "unknown", type }] };
  }
}

function reducePart(part: Properties, state: OpencodeRuntimeState, findGuide: GuideCatalogue): Reduction {
  const id = firstText(part.id);
  const type = firstText(part.type);
  const messageID = firstText(part.messageID);
  // Recorded for parts of any type and before the branch: `reduceTextDelta` holds back a text
  // delta whose part has no type here, and `forgetMessage` finds the parts of a message through
  // `partMessages`.
  if (id && type) state.parts.set(id, type);
  if (id && messageID) state.partMessages.set(id, messageID);
  switch (type) {
    case "text":
    case "reasoning":
      return reduceTextPart(part, state);
    case "tool":
      // The tool call already separates the texts, so the next answer starts without an
      // `assistant.message_stop`.
      state.speaking.clear();
      return reduceToolPart(part, state, findGuide);
    case "step-finish":
      return finishedStep(part.tokens, part.reason, part.cost);
    default:
      return NOTHING;
  }
}

/**
 * Serves both the `step-finish` part and the `session.next.step.ended` event, which name the stop
 * reason differently. The counts go out twice, as a draft and as an effect; only the effect has
 * the cost, 0 when no number is given.
 */
function finishedStep(tokens: unknown, reason: unknown, cost: unknown): Reduction {
  const usage = usageCounts(tokens);
  const stopReason = firstText(reason);
  return {
    drafts: [draft("usage.updated", { usage, stopReason })],
    effects: [{ kind: "usage", usage, stopReason, cost: numberOf(cost) ?? 0 }],
    progress: true,
  };
}

function failure(properties: Properties) {
  // Some failures have no `error` field, so the properties as a whole are searched for a message
  // and kept as the cause.
  const cause = properties.error || properties;
  return { kind: "error", message: engineFailureText(cause) || "Engine error", cause } as const;
}

/**
 * Accepts both spellings of the ids. The message id may also come from `info.id`.
 */
function namedSession({ sessionID, sessionId, messageID, messageId, info }: Properties) {
  return {
    sessionID: firstText(sessionID, sessionId),
    messageID: firstText(messageID, messageId, fieldsOf(info).id),
  };
}
