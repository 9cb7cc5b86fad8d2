import { isSilentAnswer, isSteering, ownText, readTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import type { RuntimeSession } from "../../live-turn/index.ts";
import { hasScheduledDraft, turnIdOf } from "./live-model.ts";

type Messages = readonly ConversationMessage[];
type RunningTurn = RuntimeSession["liveTurn"];

/**
 * A scheduled task's character also answers the reply to what it has asked, though the user has chosen somebody else. Adds a line above
 * the first message that goes to it, and one where whoever was chosen goes on. `messages` are in their order.
 */
export function addGuestLines(messages: Messages, running: RunningTurn): Messages {
  const speakers = speakersOf(messages, running);
  let guest: string | null | undefined;
  let current: string | null | undefined;
  return messages.flatMap((message) => {
    const { role, meta } = message;
    if (meta?.characterSwitch) current = meta.characterSwitch.characterName || null;
    const speaker = role === "user" && !isSteering(message) ? speakers.get(turnIdOf(message)) : undefined;
    if (speaker === undefined) return [message];
    if (readTaskPrompt(ownText(message))) {
      guest = speaker;
      return [message];
    }
    const before = current;
    current = speaker;
    const isTold = before !== undefined && before !== speaker && (before === guest || speaker === guest);
    return isTold ? [lineAbove(message, speaker), message] : [message];
  });
}

/** By turn, the name of whoever answers; null for the assistant itself. */
function speakersOf(messages: Messages, running: RunningTurn): Map<string, string | null> {
  const speakers = new Map<string, string | null>();
  // A card is nobody's answer.
  for (const message of messages)
    if (message.role === "assistant" && !hasScheduledDraft(message) && !isSilentAnswer(ownText(message)))
      speakers.set(turnIdOf(message), message.record?.meta?.speaker ?? null);
  if (running?.speaker !== undefined && !running.final) speakers.set(running.turnId, running.speaker);
  return speakers;
}

const lineAbove = (message: ConversationMessage, speaker: string | null): ConversationMessage => ({
  id: `guest-line:${turnIdOf(message)}`,
  role: "notice",
  content: "",
  meta: { characterSwitch: { mode: speaker ? "character" : "native", characterName: speaker ?? "" } },
});
