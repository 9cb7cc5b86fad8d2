/*
 * Hands queryDocuments to runAsProgram on import; the command's logic stays elsewhere.
 */
import { runAsProgram } from "../base/index.ts";
import { queryDocuments } from "./query-documents.ts";

runAsProgram(queryDocuments);
