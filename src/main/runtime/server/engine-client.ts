import { createOpencodeClient, type OpencodeClient } from "@opencode-ai/sdk/v2/client";

export interface EngineLogin {
  readonly baseUrl: string;
  /** Without it any program on the machine could prompt the agent, and so run commands. */
  readonly password: string;
}

/** A client for the engine as a whole, or for one folder. */
export function connectEngine({ baseUrl, password }: EngineLogin, directory?: string): OpencodeClient {
  const login = Buffer.from(`opencode:${password}`).toString("base64");
  const headers = { authorization: `Basic ${login}` };
  return createOpencodeClient({ baseUrl, headers, ...(directory ? { directory } : {}) });
}

/** The engine's events over one connection. Fails when the connection does; whoever reads connects again. */
export async function* engineEvents(client: OpencodeClient): AsyncIterable<unknown> {
  let failure: unknown;
  const { stream } = await client.global.event({
    // The client would otherwise connect again by itself, in silence and ever more slowly.
    sseMaxRetryAttempts: 1,
    onSseError: (error) => {
      failure = error;
    },
  });
  yield* stream;
  if (failure) throw failure;
}
