import microphone from "lucide-static/icons/mic.svg?raw";
import type { VoiceDictationEvent } from "../../../shared/channels/index.ts";
import { client, el, icon, onConversationChange, pageElement, showToast, t } from "../../base/index.ts";
import { nameControl } from "../name-control.ts";
import "./dictation.css";
import { openMicrophone } from "./microphone.ts";
import { Transcript } from "./transcript.ts";

/** Frames of a tenth of a second, kept until the service takes audio: the first words must not be lost. */
const PRE_READY_BUFFER_LIMIT = 64;

const PHASES = ["connecting", "listening", "finishing"] as const;

interface Dictation {
  phase: (typeof PHASES)[number];
  /** Null until the main process has begun it. Events of an earlier one may still come. */
  id: number | null;
  /** The service takes audio. */
  isReady: boolean;
  /** The microphone is open. */
  hears: boolean;
  readonly waiting: string[];
  readonly capture: AbortController;
  readonly transcript: Transcript;
}

/** Puts the microphone's button into the composer. Answers how to end a dictation at once, leaving the text as it is. */
export function initVoiceDictation(input: HTMLTextAreaElement): () => void {
  let current: Dictation | null = null;
  const button = el("button", "icon-btn composer-mic-btn", { id: "voiceDictationBtn", type: "button" });
  const showLevel = (level: number) => button.style.setProperty("--voice-level", level.toFixed(3));

  function show(): void {
    for (const phase of PHASES) button.classList.toggle(`is-${phase}`, current?.phase === phase);
    if (current?.phase !== "listening") {
      button.classList.remove("is-speaking");
      showLevel(0);
    }
    nameControl(button, current ? "composer.voiceStop" : "composer.voice");
    button.setAttribute("aria-pressed", String(current !== null));
  }

  function end(): void {
    current?.capture.abort();
    current = null;
    show();
  }

  function discard(): void {
    if (current) void client.voiceDictationStop();
    end();
  }

  async function start(): Promise<void> {
    const capture = new AbortController();
    const own: Dictation = {
      phase: "connecting",
      id: null,
      isReady: false,
      hears: false,
      waiting: [],
      capture,
      transcript: new Transcript(input),
    };
    current = own;
    show();
    const onFrame = (frame: string) => {
      if (own.isReady) client.voiceDictationAudio(frame);
      else if (own.waiting.length < PRE_READY_BUFFER_LIMIT) own.waiting.push(frame);
    };
    const onLost = () => {
      finish(own);
      showToast(t("toast.voiceMicLost"), "warning");
    };
    // First of all, so that nobody gives the microphone to a dictation that lacks its key.
    const answer = await client.voiceDictationStart().catch(() => null);
    if (current !== own) {
      // It was ended meanwhile. A newer one takes its place in the main process by itself.
      if (!current) void client.voiceDictationStop();
      return;
    }
    if (!answer?.ok) {
      end();
      if (answer?.error === "NO_DASHSCOPE_KEY") showToast(t("toast.voiceNoKey"), "info", 15_000);
      else showToast(t("toast.voiceError"), "warning");
      return;
    }
    own.id = answer.dictationId;
    try {
      await openMicrophone({ onFrame, onLevel: showLevel, onLost }, capture.signal);
    } catch {
      if (capture.signal.aborted) return;
      discard();
      showToast(t("toast.voiceMicDenied"), "warning");
      return;
    }
    own.hears = true;
    if (own.phase !== "finishing") showProgress(own);
  }

  function showProgress(own: Dictation): void {
    own.phase = own.isReady && own.hears ? "listening" : "connecting";
    show();
  }

  /** The last words still come. What waits for a service that is not ready yet is sent first. */
  function finish(own: Dictation): void {
    if (own.id === null || (own.phase === "finishing" && !own.isReady)) discard();
    else {
      own.capture.abort();
      own.phase = "finishing";
      show();
      if (own.isReady) void client.voiceDictationStop();
    }
  }

  function take(own: Dictation, event: VoiceDictationEvent): void {
    if (event.kind === "partial") own.transcript.showInterim(event.text + event.stash);
    else if (event.kind === "final") own.transcript.commit(event.transcript);
    else if (event.kind === "vad") button.classList.toggle("is-speaking", event.speaking);
    else if (event.kind === "ready" || event.kind === "reconnecting")
      takeReadiness(own, event.kind === "ready");
    else if (event.kind === "error") {
      discard();
      showToast(t("toast.voiceError"), "warning");
    } else end();
  }

  function takeReadiness(own: Dictation, isReady: boolean): void {
    own.isReady = isReady;
    if (isReady) for (const frame of own.waiting.splice(0)) client.voiceDictationAudio(frame);
    if (own.phase !== "finishing") showProgress(own);
    else if (isReady) void client.voiceDictationStop();
  }

  button.append(icon(microphone));
  pageElement("attachBtn", HTMLButtonElement).after(button);
  show();
  button.addEventListener("click", () => {
    if (current) finish(current);
    else void start();
    input.focus();
  });
  client.onVoiceDictationEvent((event) => current?.id === event.dictationId && take(current, event));
  // Before every layer and the composer, for which Escape would close something or stop the turn.
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !current) return;
    event.stopImmediatePropagation();
    if (!event.repeat) finish(current);
  };
  window.addEventListener("keydown", onKey, { capture: true });
  // The field then holds the draft of another conversation.
  onConversationChange(discard);
  return discard;
}
