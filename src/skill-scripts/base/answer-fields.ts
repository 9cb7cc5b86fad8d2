import { fieldsOf, listOf } from "../../shared/values/index.ts";

/** What stands at a dotted path of a service's answer. A step "*" goes through each item of a list. */
export function valuesAt(value: unknown, ...paths: string[]): unknown[] {
  return paths.flatMap((path) =>
    path
      .split(".")
      .reduce<unknown[]>(
        (found, step) => found.flatMap((one) => (step === "*" ? listOf(one) : [fieldsOf(one)[step]])),
        [value],
      ),
  );
}

/** The texts and numbers at the paths, in that order, each once and none empty. */
export function textsAt(value: unknown, ...paths: string[]): string[] {
  const scalars = valuesAt(value, ...paths).filter((one) => ["string", "number"].includes(typeof one));
  return [...new Set(scalars.map(String).filter(Boolean))];
}

/** Empty when no path leads to a text or a number. */
export function textAt(value: unknown, ...paths: string[]): string {
  return textsAt(value, ...paths)[0] ?? "";
}
