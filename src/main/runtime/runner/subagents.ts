/*
 * Feeds each event of a child session to a reducer that keeps separate state for each child, and
 * passes the outcome to the parent turn. Effects are taken first, then drafts, and their items
 * leave as one batch. A permission request may wait for mail to be read, for a look at the mail
 * and for a last check before it becomes a card; a step that waits returns null and reports its
 * item later. The `states` map also marks the current turn: reset replaces it, and waiting steps
 * compare it with the one they began with.
 */
import type { SubagentEventItem } from "../../../shared/records/index.ts";
import { isSubagentTool } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { getLogger, redactSecrets } from "../../base/index.ts";
import {
  createOpencodeRuntimeState,
  type HostEffect,
  type HostEffectOf,
  isOverflowError,
  type OpencodeRuntimeState,
  type ReducedEngineEvent,
  type RuntimeDraft,
  type RuntimeDraftOf,
  reduceOpencodeRuntimeEvent,
} from "../events/index.ts";
import { type Judgement, permissionInput } from "../policy/index.ts";
import { failureText } from "./background.ts";
import { MOST_OVERFLOWS } from "./engine-retries.ts";
import { stampFiles } from "./file-stamps.ts";
import { childRequestId, mapSubagentDraft } from "./subagent-items.ts";
import type { PermissionSubject, SubagentRuntime, SubagentRuntimeOptions } from "./types.ts";
import { refusalAfter } from "./unjudged.ts";

const log = getLogger("opencode-subagent-runtime");
const MAX_ERROR_CHARS = 600;

/**
 * One object serves as the engine's request and as the subject that the host judges, so later
 * steps can add to it by spreading and pass it on whole.
 */
type Asked = HostEffectOf<"permission"> & PermissionSubject;

/**
 * Follows the engine's sub-agents, which work in sessions of their own. A sub-agent's end or failure is told to
 * the turn but never ends it; its requests are answered or shown like the turn's own.
 */
export function createOpencodeSubagentRuntime(options: SubagentRuntimeOptions): SubagentRuntime {
  const now = options.now ?? Date.now;
  let states = new Map<string, OpencodeRuntimeState>();
  const known = new Set<string>();
  const overflows = new Map<string, number>();
  /** Of the calls that run. The engine's request about a tool server's tool does not carry its arguments. */
  const callInputs = new Map<string, Readonly<Record<string, unknown>>>();

  // Runs for every event, but tells onSubagent of a child only once until the next reset.
  function learn(childSessionId: string): void {
    if (known.has(childSessionId)) return;
    known.add(childSessionId);
    options.onSubagent?.(childSessionId);
  }

  function reduce(childSessionId: string, event: unknown): ReducedEngineEvent | null {
    const state = states.get(childSessionId) ?? createOpencodeRuntimeState();
    states.set(childSessionId, state);
    try {
      return reduceOpencodeRuntimeEvent(event, state);
    } catch (error) {
      // A reducer that throws costs only this event: its state stays in the map and the child's
      // next event is tried as usual.
      log.warn("opencode subagent reducer failed: %s", failureText(error));
      return null;
    }
  }

  function report(childSessionId: string, events: readonly SubagentEventItem[]): void {
    if (events.length === 0) return;
    options.ingest([
      {
        type: "subagent.event",
        source: "opencode",
        payload: { sessionId: childSessionId, events: [...events] },
      },
    ]);
  }

  // Counts a child's overflows since its last step that ended in tool calls. If MOST_OVERFLOWS
  // were 2, the third in a row would call onEndlessOverflow, and so would each one after it.
  function countOverflow(childSessionId: string, message: string): void {
    const count = (overflows.get(childSessionId) ?? 0) + 1;
    overflows.set(childSessionId, count);
    if (count > MOST_OVERFLOWS) options.onEndlessOverflow?.(message);
  }

  function takeEffect(childSessionId: string, effect: HostEffect): SubagentEventItem | null {
    switch (effect.kind) {
      case "usage":
        // A step that ended in tool calls shows that the child got on with its work, so earlier
        // overflows no longer count.
        if (effect.stopReason === "tool-calls") overflows.delete(childSessionId);
        return null;
      case "error":
        if (isOverflowError(effect.cause)) countOverflow(childSessionId, effect.message);
        // Secrets are replaced before the text is cut. The other way round, a cut through a secret
        // could leave a piece that is no longer recognised as one.
        return {
          ts: now(),
          kind: "error",
          message: redactSecrets(effect.message || "Engine error").slice(0, MAX_ERROR_CHARS),
        };
      case "retry":
        options.onRetry?.(effect);
        return null;
      case "permission":
        return readAndTake(childSessionId, {
          ...effect,
          subagent: childSessionId,
          input: permissionInput(effect, callInputs.get(effect.callId)),
        });
      case "question":
        return askQuestion(childSessionId, effect);
      default:
        return null;
    }
  }

  function permissionItem(
    childSessionId: string,
    effect: Asked,
    status: "auto_allowed" | "auto_denied" | "requested",
  ): SubagentEventItem {
    return {
      ts: now(),
      kind: "permission",
      status,
      requestId: childRequestId(childSessionId, effect.requestId),
      rawRequestId: effect.requestId,
      toolName: effect.toolName,
    };
  }

  /** Tells what comes of a request once something is known, unless the turn has ended by then. */
  function tellLater<Found>(
    childSessionId: string,
    effect: Asked,
    waiting: Promise<Found>,
    take: (found: Found) => SubagentEventItem | null,
  ): null {
    // Holds the map itself, not a copy. Only reset assigns a new one, so an identity check is
    // enough to tell whether the turn is still the same.
    const current = states;
    const tell = (found: Found) => {
      const item = current === states ? take(found) : null;
      if (item) report(childSessionId, [item]);
    };
    // The catch covers both the awaited work and `take`. Either failure becomes a refusal, because
    // the sub-agent would otherwise wait without an answer.
    waiting.then(tell).catch((error) => void answer(childSessionId, effect, refusalAfter(error)));
    return null;
  }

  // What the reading yields is not used; it is only awaited so that the host decides after it.
  // Without a reading the request is taken at once and its item joins the current batch.
  function readAndTake(childSessionId: string, effect: Asked): SubagentEventItem | null {
    const reading = options.readMailNamed?.(effect);
    const take = () => takePermission(childSessionId, effect);
    return reading ? tellLater(childSessionId, effect, reading, take) : take();
  }

  function takePermission(childSessionId: string, effect: Asked): SubagentEventItem | null {
    let judgement: Judgement;
    try {
      judgement = options.decide(effect);
      // This return stays inside the try on purpose of the catch: an error while the card is being
      // prepared also ends in a refusal. Failures after a wait are caught in tellLater instead.
      if (judgement.verdict === "ask") return lookAndAsk(childSessionId, effect);
    } catch (error) {
      judgement = refusalAfter(error);
    }
    // Not awaited, so the item below says what was decided, not that the reply arrived. If it is
    // lost, `answer` reports a second item with the status `requested`.
    void answer(childSessionId, effect, judgement);
    return permissionItem(
      childSessionId,
      effect,
      judgement.verdict === "allow" ? "auto_allowed" : "auto_denied",
    );
  }

  /** The sub-agent waits for its answer for ever, so an answer that got lost becomes the user's to give. */
  async function answer(childSessionId: string, effect: Asked, judgement: Judgement): Promise<void> {
    const current = states;
    let arrived = false;
    try {
      arrived = await options.answerPermission({
        rawRequestId: effect.requestId,
        sessionID: childSessionId,
        subject: effect,
        judgement,
      });
    } catch (error) {
      log.warn("subagent auto permission reply failed: %s", failureText(error));
    }
    // A thrown error and a plain false both count as lost. After a reset no card is shown, since
    // it would belong to a turn that is over.
    if (!arrived && current === states) report(childSessionId, [askPermission(childSessionId, effect)]);
  }

  function lookAndAsk(childSessionId: string, effect: Asked): SubagentEventItem | null {
    const request = { rawRequestId: effect.requestId, sessionID: childSessionId, subject: effect };
    const looking = options.lookAtMail?.(request);
    if (!looking) return askUnlessOutdated(childSessionId, effect);
    // A look that yields null gives a denied item and no card, and no answer is sent from here.
    // Otherwise its findings override the fields of the same name, and the last check sees the
    // merged request.
    return tellLater(childSessionId, effect, looking, (looked) =>
      looked
        ? askUnlessOutdated(childSessionId, { ...effect, ...looked })
        : permissionItem(childSessionId, effect, "auto_denied"),
    );
  }

  function askUnlessOutdated(childSessionId: string, effect: Asked): SubagentEventItem | null {
    const request = { rawRequestId: effect.requestId, sessionID: childSessionId, subject: effect };
    // No promise means there is nothing to check and the card is shown now. With one, a true
    // result only reports the denial; the reply to the engine isn't sent here.
    const refused = options.refuseUnasked?.(request);
    if (!refused) return askPermission(childSessionId, effect);
    return tellLater(childSessionId, effect, refused, (isRefused) =>
      isRefused
        ? permissionItem(childSessionId, effect, "auto_denied")
        : askPermission(childSessionId, effect),
    );
  }

  function askPermission(childSessionId: string, effect: Asked): SubagentEventItem {
    const requestId = childRequestId(childSessionId, effect.requestId);
    const facts = options.factsForCard?.(effect) ?? {};
    const request: RuntimeDraftOf<"permission.requested"> = {
      type: "permission.requested",
      source: "opencode",
      payload: {
        requestId,
        callId: effect.callId,
        toolName: effect.toolName,
        input: effect.input,
        title: effect.title,
        description: effect.description,
        ...facts,
        suggestions: effect.suggestions,
        planPreview: "",
        planPreviewTruncated: false,
        subagent: { sessionId: childSessionId, rawRequestId: effect.requestId },
      },
    };
    // The entry is complete before it is stored, so an error from stampFiles leaves neither an
    // entry nor a card. It is stored before the draft goes out, so whoever handles the draft at
    // once can already find it.
    options.pendingPermissions.set(requestId, {
      rawRequestId: effect.requestId,
      sessionID: childSessionId,
      request,
      shownAt: effect.lookedAt ?? Date.now(),
      files: stampFiles(effect, options.getFolder?.() ?? ""),
      subject: effect,
      facts,
    });
    options.ingest([request]);
    options.onCard?.(requestId);
    return permissionItem(childSessionId, effect, "requested");
  }

  // Questions are never put to the host's `decide`; each becomes a card directly.
  function askQuestion(childSessionId: string, effect: HostEffectOf<"question">): SubagentEventItem {
    const requestId = childRequestId(childSessionId, effect.requestId);
    const request: RuntimeDraft = {
      type: "user_question.requested",
      source: "opencode",
      payload: {
        requestId,
        questions: effect.questions,
        subagent: { sessionId: childSessionId, rawRequestId: effect.requestId },
      },
    };
    options.pendingQuestions.set(requestId, {
      questions: effect.questions,
      rawRequestId: effect.requestId,
      sessionID: childSessionId,
      request,
    });
    options.ingest([request]);
    return { ts: now(), kind: "question", status: "requested", requestId, rawRequestId: effect.requestId };
  }

  /** The engine closes requests by itself too, and a card without a request behind it would pause the turn. */
  function closeRequest(item: SubagentEventItem): void {
    // Only items made from the engine's own drafts come here, and of those only the resolved ones
    // close anything.
    if ((item.kind !== "permission" && item.kind !== "question") || item.status !== "resolved") return;
    if (!item.requestId) return;
    // Carries the id that names the child, as the card does; the engine's raw id would match no
    // entry in the maps.
    const payload = { requestId: item.requestId };
    if (item.kind === "permission") {
      options.pendingPermissions.delete(item.requestId);
      options.ingest([{ type: "permission.resolved", source: "opencode", payload }]);
    } else {
      options.pendingQuestions.delete(item.requestId);
      options.ingest([{ type: "user_question.resolved", source: "opencode", payload }]);
    }
  }

  return {
    handleEvent(childSessionId, event) {
      learn(childSessionId);
      const reduced = reduce(childSessionId, event);
      if (!reduced) return;
      if (reduced.progress) options.onProgress();
      const items: SubagentEventItem[] = [];
      // Effects come before drafts, so a permission request finds only the inputs of calls that
      // started in an earlier event.
      for (const effect of reduced.effects) {
        const item = takeEffect(childSessionId, effect);
        if (item) items.push(item);
      }
      for (const draft of reduced.drafts) {
        // One event can hold both the start and the end of a call; the input is then stored and
        // removed again within this loop.
        if (draft.type === "tool.started") callInputs.set(draft.payload.id, draft.payload.input);
        if (draft.type === "tool.done") callInputs.delete(draft.payload.id);
        const item = mapSubagentDraft(childSessionId, draft, now());
        if (!item) continue;
        items.push(item);
        closeRequest(item);
      }
      report(childSessionId, items);
    },

    // Learns of children from the parent turn's drafts, which may name one before its first own
    // event. The view is told each time, even for a known child; without a view only that step is
    // skipped.
    registerFromDrafts(drafts) {
      for (const draft of drafts) {
        const child = childSessionOf(draft);
        if (!child) continue;
        learn(child);
        options.getServer()?.allowChildSession(child);
      }
    },

    hasKnownSubagents: () => known.size > 0,

    reset() {
      // Must be a new map: clearing the old one would keep its identity, and waiting steps of the
      // ended turn would still show their cards. The pending maps belong to the caller and are
      // left as they are.
      states = new Map();
      known.clear();
      overflows.clear();
      callInputs.clear();
    },
  };
}

/** The session that the engine's task tool opened, when the draft tells of one. */
function childSessionOf(draft: RuntimeDraft): string {
  // The end of a call doesn't say which tool it was.
  const isTask = draft.type === "tool.started" && isSubagentTool(draft.payload);
  // Another tool's start is dropped even if its metadata names a session. Any end passes, so a
  // child whose id appears only then is still found.
  if (!isTask && draft.type !== "tool.done") return "";
  const { metadata } = draft.payload;
  const child = metadata.sessionId || metadata.sessionID;
  return textOf(child);
}
