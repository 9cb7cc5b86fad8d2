import type { FileContents } from "../../shared/channels/index.ts";
import { distinct } from "../../shared/values/index.ts";

/** Of all that a file tells beside its text, what may say who has made it. */
export const makersIn = ({ makers = [], properties = [], comments, marks = [] }: FileContents): string[] =>
  distinct([
    ...[...makers, ...properties, ...(comments?.authors ?? [])],
    ...marks.flatMap(({ author }) => author || []),
  ]);
