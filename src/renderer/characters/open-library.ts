import { loadLateTexts } from "../base/index.ts";

type Library = typeof import("./library/index.ts");

/** The library is no part of the first window. */
export const openLibrary: Library["openCharacterLibrary"] = async (options) => {
  const { openCharacterLibrary } = await import("./library/index.ts");
  await loadLateTexts();
  await openCharacterLibrary(options);
};
