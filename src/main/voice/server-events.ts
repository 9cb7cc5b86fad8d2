/*
 * Translates what comes over the wire into voice events: frames of the speech service for the
 * direct connection, and lines of an event stream for the relay. Both parsers read JSON loosely
 * and build a new event from named fields, so surplus members do not get through. What they do not
 * recognise becomes null, which the callers skip.
 */
import type { VoiceEvent } from "../../shared/channels/index.ts";
import { fieldsOf, parseJson, textOf } from "../../shared/values/index.ts";

/** A frame of the provider. Null for one that says nothing to the page. */
export function parseAsrServerEvent(frame: string): VoiceEvent | null {
  const sent = fieldsOf(parseJson(frame));
  const itemId = textOf(sent.item_id);
  // The service's own code and message win; the arguments fill in where either is missing or
  // empty.
  const failure = (code: string, message: string): VoiceEvent => {
    const error = fieldsOf(sent.error);
    return { kind: "error", code: textOf(error.code) || code, message: textOf(error.message) || message };
  };
  switch (sent.type) {
    // Either frame is enough, so one session may tell "ready" more than once.
    case "session.created":
    case "session.updated":
      return { kind: "ready" };
    case "conversation.item.input_audio_transcription.text":
      return { kind: "partial", text: textOf(sent.text), stash: textOf(sent.stash), itemId };
    case "conversation.item.input_audio_transcription.completed":
      return { kind: "final", transcript: textOf(sent.transcript), itemId };
    // Told as an error, which alone does not end the dictation: only "finished" and "closed" do.
    case "conversation.item.input_audio_transcription.failed":
      return failure("TRANSCRIPTION_FAILED", "transcription failed");
    case "input_audio_buffer.speech_started":
    case "input_audio_buffer.speech_stopped":
      return { kind: "vad", speaking: sent.type === "input_audio_buffer.speech_started" };
    case "session.finished":
      return { kind: "finished" };
    case "error":
      return failure("ASR_ERROR", "ASR service error");
    default:
      return null;
  }
}

/** A line of a relay's event stream. It speaks in our own events, which are checked like any that come from outside. */
export function parseRelayLine(line: string): VoiceEvent | null {
  // Blank lines and comments such as ": alive" lack the prefix and give no event. The space after
  // "data:" may stay, as JSON allows it.
  const sent = fieldsOf(parseJson(line.startsWith("data:") ? line.slice("data:".length) : ""));
  const { kind } = sent;
  const itemId = textOf(sent.itemId);
  switch (kind) {
    case "ready":
    case "finished":
    // A relay can end the dictation with this.
    case "closed":
      return { kind };
    case "partial":
      return { kind, text: textOf(sent.text), stash: textOf(sent.stash), itemId };
    case "final":
      return { kind, transcript: textOf(sent.transcript), itemId };
    case "vad":
      // Strictly the boolean: the text "true" counts as not speaking.
      return { kind, speaking: sent.speaking === true };
    case "reconnecting":
      // A missing, zero or unreadable attempt becomes 1.
      return { kind, attempt: Number(sent.attempt) || 1 };
    case "error":
      return { kind, code: textOf(sent.code), message: textOf(sent.message) };
    default:
      return null;
  }
}
