export { requestEdges } from "./request-edges.ts";
export { tokenize } from "./tokenize.ts";
export { compileVocabularies, type Entry, Vocabulary, vocabulariesOf } from "./vocabulary.ts";
