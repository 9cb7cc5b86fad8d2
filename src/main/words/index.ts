export { requestEdges } from "./request-edges.ts";
export { type Entry, Vocabulary, vocabulariesOf } from "./vocabulary.ts";
