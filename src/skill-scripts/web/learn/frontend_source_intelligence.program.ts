import { runAsProgram } from "../../base/index.ts";
import { analyzeFrontendSource } from "./source/source-intelligence.ts";

runAsProgram(analyzeFrontendSource);
