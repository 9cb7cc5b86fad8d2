import { isMediaAddress, mediaPath } from "../media-address.ts";
import { MainConnection } from "./connection.ts";
import { installPageServices, type PageServices } from "./services/index.ts";
import { keepWindowOnPage } from "./window.ts";

/** The page's half of the shell. */
export interface ShellPage extends PageServices {
  /**
   * Asks the main process. Never rejects: a request whose answer was lost with the connection gives
   * `{ ok: false, error: "CONNECTION_LOST" }`. Whether it took effect is then unknown, so it is not repeated.
   */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): () => void;
  /**
   * Called with false when the main process is lost, and with true when it is there again. Pushes were missed
   * in between, so the page asks for its state anew. Short breaks lose nothing and are not told.
   */
  onConnection(listener: (connected: boolean) => void): () => void;
  /** Where `fetch` gets the bytes of `app-blob://…` or `app-file://…`; any other address as it is. */
  loopbackAddress(url: string): string;
}

/** Call it once, before anything else of the page runs. */
export function connectShell(): ShellPage {
  const connection = new MainConnection();
  keepWindowOnPage(connection);
  return {
    ...installPageServices(connection.link),
    invoke: (channel, ...args) => connection.invoke(channel, args),
    send: (channel, ...args) => connection.send(channel, args),
    on: (channel, listener) => connection.on(channel, listener),
    onConnection: (listener) => connection.onConnection(listener),
    loopbackAddress: (url) => (isMediaAddress(url) ? new URL(mediaPath(url), location.origin).href : url),
  };
}
