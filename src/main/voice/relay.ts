/*
 * Carries a dictation to a relay over plain HTTP: one post opens a session, further posts bring
 * the audio, and a streamed answer brings the events back. `open` and `flush` run side by side and
 * share the outbox, the session path and the state of the ending. Audio and a stop that come
 * before the session exists wait in that state until `open` calls `flush`.
 */
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { errorMessage } from "../base/index.ts";
import { proxyAwareFetch } from "../service/index.ts";
import { parseRelayLine } from "./server-events.ts";
import type { Line, Transport } from "./types.ts";

/** Twelve seconds of speech. */
const OUTBOX_CHUNKS = 120;

/** At most one post is under way, and each carries all the audio that has gathered since the last. */
export function connectToRelay({ url, token }: { url: string; token: string }, line: Line): Transport {
  const outbox: string[] = [];
  let sessionPath = "";
  let isPosting = false;
  // Goes only forward: `finish` makes it "wanted", and `flush` makes it "told" just before the
  // relay hears of it. A second stop therefore sends no second "/finish".
  let ending: "no" | "wanted" | "told" = "no";

  const request = (path: string, body?: object) =>
    proxyAwareFetch(url + path, {
      method: body ? "POST" : "GET",
      headers: { authorization: `Bearer ${token}`, ...(body && { "content-type": "application/json" }) },
      ...(body && { body: JSON.stringify(body) }),
      // A redirection would carry the token to an address that nobody named.
      redirect: "manual",
      signal: line.signal,
    });
  /** A lost post costs some words, and no more. */
  const post = (path: string, body: object) =>
    request(sessionPath + path, body)
      .then((answer) => answer.body?.cancel())
      .catch(() => undefined);

  function fail(code: string, message: string): void {
    line.tell({ kind: "error", code, message });
    line.close();
  }

  async function flush(): Promise<void> {
    // Returning is enough in both cases: the loop under way also takes chunks added meanwhile, and
    // `open` flushes once it has a path.
    if (isPosting || !sessionPath) return;
    isPosting = true;
    while (outbox.length > 0 && !line.signal.aborted) await post("/audio", { chunks: outbox.splice(0) });
    isPosting = false;
    if (ending !== "wanted") return;
    // Only after the last audio, or the relay would end before the last words.
    ending = "told";
    // Started before the post, so that a relay that does not answer it cannot hold the dictation
    // open.
    line.closeAfterGrace();
    await post("/finish", {});
  }

  async function open(): Promise<void> {
    // A failed request becomes a string here, which the next line tells from an answer.
    const created = await request("/sessions", {}).catch((error: unknown) => errorMessage(error));
    if (typeof created === "string") return fail("ASR_RELAY_HTTP_0", created);
    if (!created.ok) return fail(`ASR_RELAY_HTTP_${created.status}`, "relay session rejected");
    const sessionId = textOf(fieldsOf(await created.json().catch(() => null)).sessionId);
    if (!sessionId) return fail("ASR_RELAY_BAD_SESSION", "relay returned no session id");
    sessionPath = `/sessions/${encodeURIComponent(sessionId)}`;
    // Not awaited: the event stream must be asked for while audio is still going out.
    void flush();
    const stream = await request(`${sessionPath}/events`).catch(() => null);
    if (stream?.ok && stream.body) await pump(stream.body, line).catch(() => undefined);
    // A stream that ends after a stop is a regular end. One that ends while the user still speaks
    // is a failure, even if it broke off without an error.
    if (stream?.ok && ending !== "no") line.close();
    else fail("ASR_RELAY_EVENTS_FAILED", "event stream unavailable");
  }
  setImmediate(() => void open());

  return {
    feed(chunk) {
      // With 120 chunks waiting, the next one pushes out the oldest, so the latest speech
      // survives.
      if (outbox.push(chunk) > OUTBOX_CHUNKS) outbox.shift();
      void flush();
    },
    finish() {
      if (ending === "no") ending = "wanted";
      void flush();
    },
  };
}

/**
 * A piece may end in the middle of a line or of a character. `rest` keeps the begun line for the
 * next piece, and the decoder keeps the begun bytes.
 */
async function pump(body: ReadableStream<Uint8Array>, line: Line): Promise<void> {
  const decoder = new TextDecoder();
  let rest = "";
  for await (const piece of body) {
    const lines = (rest + decoder.decode(piece, { stream: true })).split("\n");
    rest = lines.pop() ?? "";
    for (const event of lines.map(parseRelayLine)) if (event) line.tell(event);
  }
}
