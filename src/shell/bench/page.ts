import { connectShell } from "../page/index.ts";

declare global {
  /** Breaks the connection as a crash of the browser's network process does. */
  var breakSocket: () => void;
  var socketsOpened: number;
}

globalThis.socketsOpened = 0;
let current: WebSocket | undefined;
globalThis.WebSocket = class extends WebSocket {
  constructor(url: string | URL) {
    super(url);
    current = this;
    globalThis.socketsOpened += 1;
  }
};
globalThis.breakSocket = () => current?.close();

/** The tests speak to the page's half of the shell through the window. */
Object.assign(window, { shell: connectShell() });
