/*
 * Runs the joining of documents as a program of its own.
 */
import { runAsProgram } from "../base/index.ts";
import { joinDocuments } from "./word/join-documents.ts";

runAsProgram(joinDocuments);
