import { runAsProgram } from "../../base/index.ts";
import { scanWebSystem } from "./scan/scan-web-system.ts";

runAsProgram(scanWebSystem);
