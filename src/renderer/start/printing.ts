import "./styles/print.css";
import { addShortcut, store } from "../base/index.ts";
import { drawWholeConversation } from "../conversation/index.ts";

/** The browser prints what is drawn, and of a long conversation that is only the end. */
export function initPrinting(): void {
  const run = async () => {
    await drawWholeConversation(store.get("activeSessionId") ?? "");
    print();
  };
  addShortcut({ key: "p", command: true, name: "frame.print", run: () => void run() });
}
