import { connectShell } from "../shell/page/index.ts";
import { createAssistantClient } from "./index.ts";

/** Loaded by the page's document before its own modules. */
Object.defineProperty(globalThis, "assistantClient", { value: createAssistantClient(connectShell()) });
