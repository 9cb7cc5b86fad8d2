/*
 * Remembers the texts and files of the latest paste and hands them over the link on request; it
 * also writes text to the clipboard. The files themselves stay in the page's registry and only
 * their ids cross the link. A new paste releases the ids of the one before.
 */
import type { PageLink, PastedContent } from "../../internal.ts";
import type { FileRegistry } from "./file-registry.ts";

interface Paste {
  texts: Map<string, string>;
  files: { id: string; file: File }[];
}

/** Keeps what the latest paste carried, since the browser tells it only while the event lasts. */
export function installClipboard(link: PageLink, registry: FileRegistry): void {
  let latest: Paste = { texts: new Map(), files: [] };

  // Capturing on the window comes before handlers further down, so one that stops the event cannot
  // hide the paste.
  window.addEventListener(
    "paste",
    ({ clipboardData }) => {
      for (const { id } of latest.files) registry.release(id);
      latest = clipboardData ? takePaste(clipboardData, registry) : { texts: new Map(), files: [] };
    },
    { capture: true },
  );

  link.handle("clipboard:read", (): PastedContent => {
    // Files of unknown type have an empty one, which is no format.
    const fileTypes = latest.files.map(({ file }) => file.type).filter((type) => type !== "");
    return {
      formats: [...new Set([...latest.texts.keys(), ...fileTypes])],
      text: latest.texts.get("text/plain") ?? "",
      html: latest.texts.get("text/html") ?? "",
      fileIds: latest.files.map(({ id }) => id),
    };
  });
  link.handle("clipboard:write-text", (text) => navigator.clipboard.writeText(String(text)));
}

function takePaste(data: DataTransfer, registry: FileRegistry): Paste {
  const textTypes = data.types.filter((type) => type !== "Files");
  return {
    texts: new Map(textTypes.map((type) => [type, data.getData(type)])),
    files: [...data.files].map((file) => ({ id: registry.register(file), file })),
  };
}
