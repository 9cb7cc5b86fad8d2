/* The tool server of background jobs: commands that outlive the call, the turn and the application. */

import { serveOverStdio } from "../serve-tools.ts";
import { createProcessJobsMcpServer } from "./server.ts";

export const serve = () => serveOverStdio("process-jobs-mcp", () => createProcessJobsMcpServer());
