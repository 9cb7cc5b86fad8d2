import type { PageLink, PastedContent } from "../../internal.ts";
import type { FileRegistry } from "./file-registry.ts";

interface Paste {
  texts: Map<string, string>;
  files: { id: string; file: File }[];
}

/** Keeps what the latest paste carried, since the browser tells it only while the event lasts. */
export function installClipboard(link: PageLink, registry: FileRegistry): void {
  let latest: Paste = { texts: new Map(), files: [] };

  window.addEventListener(
    "paste",
    ({ clipboardData }) => {
      for (const { id } of latest.files) registry.release(id);
      latest = clipboardData ? takePaste(clipboardData, registry) : { texts: new Map(), files: [] };
    },
    { capture: true },
  );

  link.handle("clipboard:read", (): PastedContent => {
    const fileTypes = latest.files.map(({ file }) => file.type).filter((type) => type !== "");
    return {
      formats: [...new Set([...latest.texts.keys(), ...fileTypes])],
      text: latest.texts.get("text/plain") ?? "",
      html: latest.texts.get("text/html") ?? "",
      fileIds: latest.files.map(({ id }) => id),
    };
  });
  link.handle("clipboard:bytes", async (format) => {
    const text = latest.texts.get(String(format));
    if (text !== undefined) return toBase64(new Blob([text]));
    const found = latest.files.find(({ file }) => file.type === format);
    return found ? toBase64(found.file) : null;
  });
  link.handle("clipboard:write-text", (text) => navigator.clipboard.writeText(String(text)));
  link.handle("clipboard:write-image", (base64) => {
    const png = new Blob([fromBase64(String(base64))], { type: "image/png" });
    return navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
  });
}

function takePaste(data: DataTransfer, registry: FileRegistry): Paste {
  const textTypes = data.types.filter((type) => type !== "Files");
  return {
    texts: new Map(textTypes.map((type) => [type, data.getData(type)])),
    files: [...data.files].map((file) => ({ id: registry.register(file), file })),
  };
}

function toBase64(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ""));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

function fromBase64(base64: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
}
