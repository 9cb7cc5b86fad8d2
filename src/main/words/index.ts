export { requestEdges } from "./request-edges.ts";
export { tokenize } from "./tokenize.ts";
export { type Entry, Vocabulary, vocabulariesOf } from "./vocabulary.ts";
