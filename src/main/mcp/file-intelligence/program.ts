/* The tools with which the agent looks into large, unknown or packed files without reading them whole. */

import { serveOverStdio } from "../serve-tools.ts";
import { createFileIntelligenceMcpServer } from "./server.ts";

export const serve = () => serveOverStdio("file-intelligence-mcp", createFileIntelligenceMcpServer);
