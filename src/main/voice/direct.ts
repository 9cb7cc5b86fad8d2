/*
 * Streams a dictation's audio over a WebSocket to the speech service and tells the answers to the
 * line. `dial` calls `connect` in a loop, and `connect` settles only when its connection has
 * ended. The flags `isReady` and `isFinishing` then decide whether that end means another attempt,
 * an error or a regular close. The line's signal ends both the socket and the loop.
 */
import { setTimeout as pause } from "node:timers/promises";
import { WebSocket } from "ws";
import { errorMessage, getLogger, redactSecrets } from "../base/index.ts";
import { proxyAwareSocket } from "../service/index.ts";
import { parseAsrServerEvent } from "./server-events.ts";
import type { Line, Transport } from "./types.ts";

const ENDPOINT = "wss://dashscope.aliyuncs.com/api-ws/v1/realtime";
const DEFAULT_MODEL = "qwen3-asr-flash-realtime";
const HANDSHAKE_MS = 8_000;

const SESSION = {
  modalities: ["text"],
  input_audio_format: "pcm",
  sample_rate: 16_000,
  turn_detection: { type: "server_vad", silence_duration_ms: 500 },
};

const log = getLogger("voice-dictation");

/**
 * Read anew for each dictation. A backoff of "0" is kept, while an empty or negative one gives
 * 400. Attempts of "0" give 3, and a negative number gives 1.
 */
function readSettings({ env } = process) {
  const model = encodeURIComponent(env.TOVIX_ASR_MODEL || DEFAULT_MODEL);
  const backoffMs = Number(env.TOVIX_ASR_CONNECT_BACKOFF_MS || Number.NaN);
  return {
    url: env.TOVIX_ASR_WS_URL || `${ENDPOINT}?model=${model}`,
    attempts: Math.max(1, Number(env.TOVIX_ASR_CONNECT_ATTEMPTS) || 3),
    backoffMs: Number.isFinite(backoffMs) && backoffMs >= 0 ? backoffMs : 400,
  };
}

/** Dials again only until the session is ready: after that, what was spoken could not be sent again. */
export function connectDirectly(key: string, line: Line): Transport {
  const { url, attempts, backoffMs } = readSettings();
  let socket: WebSocket | undefined;
  let isReady = false;
  let isFinishing = false;
  // Drops what comes while no socket is open; nothing is queued here.
  const send = (event: object) => socket?.readyState === WebSocket.OPEN && socket.send(JSON.stringify(event));
  line.signal.addEventListener("abort", () => socket?.terminate());

  /** Answers why the connection ended. */
  async function connect(): Promise<unknown> {
    const headers = { authorization: `Bearer ${key}`, "openai-beta": "realtime=v1" };
    const opened = await proxyAwareSocket(url, { headers, handshakeMs: HANDSHAKE_MS });
    socket = opened;
    // The dictation may have ended while the socket was being made, when the abort listener could
    // not reach it yet. `dial` terminates it after this return.
    if (line.signal.aborted) return line.signal.reason;
    opened.on("open", () => send({ type: "session.update", session: SESSION }));
    opened.on("message", (frame) => {
      const event = parseAsrServerEvent(String(frame));
      isReady ||= event?.kind === "ready";
      if (event?.kind === "error") log.warn("asr error: %s %s", event.code, redactSecrets(event.message));
      if (event) line.tell(event);
    });
    return new Promise((resolve) => {
      // The first of the two events settles the promise, so a failed handshake keeps its own
      // reason. The listener must also stay on: an "error" event without one would be thrown.
      opened.on("error", resolve);
      opened.on("close", () => resolve("closed before ready"));
    });
  }

  async function dial(): Promise<void> {
    for (let attempt = 1; !line.signal.aborted; attempt += 1) {
      const message = errorMessage(await connect().catch((error: unknown) => error));
      socket?.terminate();
      // After `finish` the service closing the connection is the expected end, not an error.
      if (isReady && isFinishing) break;
      if (isReady || attempt >= attempts) {
        if (!line.signal.aborted) log.warn("asr connection failed at attempt %d: %s", attempt, message);
        // Also after "ready": else the microphone would just go out while the user speaks on.
        line.tell({
          kind: "error",
          code: "ASR_SOCKET_ERROR",
          message: isReady ? "connection lost" : message,
        });
        break;
      }
      line.tell({ kind: "reconnecting", attempt });
      // The wait grows with each attempt: 400 ms, then 800 ms by default.
      await pause(attempt * backoffMs, undefined, { ref: false });
    }
    line.close();
  }
  // Deferred so that `start` has stored this transport and returned the id before any event is
  // told.
  setImmediate(() => void dial());

  return {
    feed: (audio) => void send({ type: "input_audio_buffer.append", audio }),
    finish() {
      if (isFinishing) return;
      isFinishing = true;
      // Without a ready session no last words can come, so there is nothing to wait for.
      if (!isReady) return line.close();
      send({ type: "session.finish" });
      line.closeAfterGrace();
    },
  };
}
