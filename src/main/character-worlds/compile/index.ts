export { profileOf } from "./compilation.ts";
export { compileCharacterContext } from "./compiler.ts";
export type {
  CardRevision,
  CompiledCharacterContext,
  CompilerInput,
  WorldBookInput,
} from "./records.ts";
