import { connectShell } from "../shell/page/index.ts";
import { createAssistantClient } from "./index.ts";

/** The page loads it before its own modules. */
Object.defineProperty(globalThis, "assistantClient", { value: createAssistantClient(connectShell()) });
