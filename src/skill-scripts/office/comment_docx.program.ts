/*
 * Runs the command that puts comments into Word documents as a program.
 */
import { runAsProgram } from "../base/index.ts";
import { commentDocument } from "./word/comments.ts";

runAsProgram(commentDocument);
