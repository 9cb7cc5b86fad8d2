import { errorMessage, getLogger } from "../../base/index.ts";

/** The items up to the first failure, which is logged. The characters of a pack matter more than what goes with them. */
export function untilFailure<Item>(what: string, items: Iterable<Item>): Item[] {
  const taken: Item[] = [];
  try {
    for (const item of items) taken.push(item);
  } catch (error) {
    getLogger("character-worlds").warn("a pack's %s: %s", what, errorMessage(error));
  }
  return taken;
}
