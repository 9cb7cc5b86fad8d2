type Items = readonly { readonly name: string; readonly value: string }[];

export interface PageStorage {
  readonly origin: string;
  readonly localStorage: Items;
  readonly sessionStorage: Items;
}

export function readPage(): PageStorage & { mayAskForPassword: boolean; showsMenu: boolean } {
  const itemsOf = (storage: Storage) =>
    Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "").map((name) => ({
      name,
      value: storage.getItem(name) ?? "",
    }));
  const passwordFields = [...document.querySelectorAll("input[type=password]")];
  const entries = "a[href], [role=menuitem], [role=treeitem]";
  return {
    origin: location.origin,
    showsMenu:
      [...document.querySelectorAll(entries)].filter((one) => one.getClientRects().length > 0).length >= 8,
    localStorage: itemsOf(localStorage),
    sessionStorage: itemsOf(sessionStorage),
    mayAskForPassword:
      document.readyState === "loading" || passwordFields.some((field) => field.getClientRects().length > 0),
  };
}

/** An item that the page has changed since is kept, such as a renewed token. */
export function restoreSessionStorage(entries: readonly Omit<PageStorage, "localStorage">[]): void {
  const items = entries.find(({ origin }) => origin === location.origin)?.sessionStorage ?? [];
  try {
    for (const { name, value } of items)
      if (sessionStorage.getItem(name) === null) sessionStorage.setItem(name, value);
  } catch {
    // A sandboxed frame has no storage.
  }
}
