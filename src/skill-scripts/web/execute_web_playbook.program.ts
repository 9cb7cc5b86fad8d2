import { setFlagsFromString } from "node:v8";
import { runAsProgram } from "../base/index.ts";
import { executePlaybook } from "./run/execute.ts";

// The HTTP client's parser is WebAssembly. Optimizing it costs more than all else in a run, and the exit waits for it.
setFlagsFromString("--liftoff-only");

runAsProgram(executePlaybook);
