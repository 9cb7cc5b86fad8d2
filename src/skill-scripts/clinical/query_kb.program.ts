/*
 * Hands queryKb to runAsProgram on import; the query logic stays elsewhere.
 */
import { runAsProgram } from "../base/index.ts";
import { queryKb } from "./knowledge/query-kb.ts";

runAsProgram(queryKb);
