import type { MessageParams } from "../values/index.ts";

/** Why a channel did not do what it was asked for. The page tells it by `error` and `params`; `detail` is for logs and outside callers. */
export interface Refusal<Code extends string = string> {
  ok: false;
  error: Code;
  params?: MessageParams;
  detail?: string;
  canceled?: undefined;
}

/** The user closed the dialog that the channel opened. */
export interface Canceled {
  ok: false;
  canceled: true;
  error?: undefined;
  detail?: undefined;
}

/** The answer of nearly every channel: nothing ever throws across the connection. */
export type IpcResult<Fields extends object = object, Code extends string = string> =
  ({ ok: true } & Fields) | Refusal<Code>;
