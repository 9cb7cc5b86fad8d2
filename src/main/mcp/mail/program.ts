/* The tools with which the agent searches, reads and sends the user's mail. This process holds no secret of an account. */

import { serveOverStdio } from "../serve-tools.ts";
import { bridgeRun, createMailMcpServer } from "./server.ts";

export const serve = () => serveOverStdio("mail-mcp", () => createMailMcpServer(bridgeRun(process.env)));
