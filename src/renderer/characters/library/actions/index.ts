import type { LibraryItem } from "../model/items.ts";
import { activateItem } from "./activation.ts";
import type { LibraryActionsContext } from "./context.ts";
import { createListLoader } from "./list-loader.ts";
import { createMutations } from "./mutations.ts";
import { createReads } from "./reads.ts";

export type LibraryActions = ReturnType<typeof createLibraryActions>;

/** The only part of the dialog that talks to the main process. No action rejects: a failure becomes a notice. */
export function createLibraryActions(context: LibraryActionsContext) {
  const loadCurrentTab = createListLoader(context);
  return {
    loadCurrentTab,
    activateItem: (item: LibraryItem) => activateItem(context, item),
    ...createReads(context),
    ...createMutations(context, loadCurrentTab),
  };
}
