/**
 * What travels between page and main process. A message without bytes is a JSON text. Bytes stand behind the
 * JSON text, as they are: [length of the JSON text, 4 bytes][JSON text][bytes of the first value][…].
 */

/** Channels of the application, or the shell's own calls between its two halves. */
export type Scope = "app" | "shell";

export type Message =
  | { kind: "request"; id: number; scope: Scope; name: string; args: unknown[] }
  | { kind: "answer"; id: number; value?: unknown }
  | { kind: "failure"; id: number; reason: string }
  | { kind: "notice"; scope: Scope; name: string; args: unknown[] };

/** Where the page's server takes the connection. */
export const SOCKET_PATH = "/shell/socket";

/** A longer frame breaks the connection, so it is refused before it is sent. */
export const FRAME_LIMIT = 256 * 1024 * 1024;

type Path = (string | number)[];

interface Envelope {
  message: Message;
  /** Where bytes belong in the message, with their length. */
  bytes?: [Path, number][];
  /** Elements of lists that were undefined: JSON knows only null, and a default value needs undefined. */
  absent?: Path[];
}

interface Extras {
  blocks: Uint8Array[];
  bytes: [Path, number][];
  absent: Path[];
}

export function encodeFrame(message: Message): string | Uint8Array<ArrayBuffer> {
  const extras: Extras = { blocks: [], bytes: [], absent: [] };
  const plain = takeOut(message, [], extras) as Message;
  const envelope: Envelope = { message: plain };
  if (extras.absent.length) envelope.absent = extras.absent;
  if (!extras.blocks.length) return JSON.stringify(envelope);
  envelope.bytes = extras.bytes;
  return join(new TextEncoder().encode(JSON.stringify(envelope)), extras.blocks);
}

export function decodeFrame(frame: string | Uint8Array): Message {
  if (typeof frame === "string") return restore(JSON.parse(frame) as Envelope, new Uint8Array());
  const head = new DataView(frame.buffer, frame.byteOffset, 4).getUint32(0);
  const text = new TextDecoder().decode(frame.subarray(4, 4 + head));
  return restore(JSON.parse(text) as Envelope, frame.subarray(4 + head));
}

/** Gives the value back as it is, or a copy in which bytes have left a gap. */
function takeOut(value: unknown, path: Path, extras: Extras): unknown {
  if (typeof value !== "object" || value === null) return value;
  const bytes = asBytes(value);
  if (bytes) {
    extras.blocks.push(bytes);
    extras.bytes.push([path, bytes.length]);
    return null;
  }
  if (Array.isArray(value)) {
    let copy: unknown[] | null = null;
    for (let index = 0; index < value.length; index++) {
      const item: unknown = value[index];
      if (item === undefined) extras.absent.push([...path, index]);
      if (typeof item !== "object" || item === null) continue;
      const plain = takeOut(item, [...path, index], extras);
      if (plain === item) continue;
      copy ??= [...value];
      copy[index] = plain;
    }
    return copy ?? value;
  }
  if ("toJSON" in value) return value;
  let copy: Record<string, unknown> | null = null;
  for (const [key, item] of Object.entries(value)) {
    if (typeof item !== "object" || item === null) continue;
    const plain = takeOut(item, [...path, key], extras);
    if (plain === item) continue;
    copy ??= { ...value };
    copy[key] = plain;
  }
  return copy ?? value;
}

function asBytes(value: object): Uint8Array | null {
  if (value instanceof Uint8Array) return value;
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : null;
}

function join(head: Uint8Array, blocks: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const length = blocks.reduce((sum, block) => sum + block.length, 4 + head.length);
  const frame = new Uint8Array(length);
  new DataView(frame.buffer).setUint32(0, head.length);
  frame.set(head, 4);
  let at = 4 + head.length;
  for (const block of blocks) {
    frame.set(block, at);
    at += block.length;
  }
  return frame;
}

function restore(envelope: Envelope, blocks: Uint8Array): Message {
  let at = 0;
  for (const [path, length] of envelope.bytes ?? []) {
    // A copy, so that a kept thumbnail does not keep the whole frame in memory.
    put(envelope, path, blocks.slice(at, at + length));
    at += length;
  }
  for (const path of envelope.absent ?? []) put(envelope, path, undefined);
  if (!isMessage(envelope.message)) throw new Error("A frame holds no request, answer or notice.");
  return envelope.message;
}

/** By hand, since both ends run it for every frame and the page's first script must stay small. */
function isMessage(value: unknown): value is Message {
  const [kind, id, scope, name] = ["kind", "id", "scope", "name"].map((field) => own(value, field));
  const isNumbered = Number.isSafeInteger(id);
  const isCall =
    (scope === "app" || scope === "shell") && typeof name === "string" && Array.isArray(own(value, "args"));
  if (kind === "request") return isNumbered && isCall;
  if (kind === "notice") return isCall;
  if (kind === "failure") return isNumbered && typeof own(value, "reason") === "string";
  return kind === "answer" && isNumbered;
}

function put(envelope: Envelope, path: Path, value: unknown): void {
  let holder: unknown = envelope.message;
  for (const step of path.slice(0, -1)) holder = own(holder, step);
  const last = path.at(-1);
  if (last === undefined || typeof holder !== "object" || holder === null || !Object.hasOwn(holder, last)) {
    throw new Error("A frame names a place that its message does not have.");
  }
  (holder as Record<string | number, unknown>)[last] = value;
}

function own(holder: unknown, step: string | number): unknown {
  if (typeof holder !== "object" || holder === null || !Object.hasOwn(holder, step)) return undefined;
  return (holder as Record<string | number, unknown>)[step];
}
