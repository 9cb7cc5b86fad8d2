import { fieldsOf, recordsOf } from "../../../../shared/values/index.ts";

const ID_NAME = /^(?:id|uuid|guid|code|key|no|num|[a-z\d]+_?id)$/i;
const ID_VALUE = /^[\w-]{1,64}$/;
const PARAMETER = /:\w+|\{\w+\}/g;

/** The ids of the first records of a list, or of the first list in an object. */
export function harvestIds(body: unknown): string[] {
  const items = Array.isArray(body) ? body : (Object.values(fieldsOf(body)).find(Array.isArray) ?? []);
  return recordsOf(items.slice(0, 12))
    .flatMap(Object.entries)
    .filter(([name, value]) => ID_NAME.test(name) && ["string", "number"].includes(typeof value))
    .map(([, value]) => String(value).trim())
    .filter((id) => ID_VALUE.test(id));
}

export const isTemplated = (path: string) => /[:{]/.test(path);

/** Null unless the path has exactly one parameter. */
export function fillTemplate(path: string, id: string): string | null {
  return path.match(PARAMETER)?.length === 1 ? path.replace(PARAMETER, encodeURIComponent(id)) : null;
}
