import { client, localMediaUrlFromPath } from "../../base/index.ts";
import { resolveRelativeLocalPath } from "../markdown/addresses.ts";
import { readLocalText } from "./local-text.ts";

/** What a preview takes in at most, all its pictures and styles together. */
const INLINE_BYTES = 24 * 1024 * 1024;

/**
 * A web page as a document that stands alone. Its frame may load nothing from this machine, so the pictures and
 * styles that lie beside the page's file are put into it. Links lead to places within the page only: any other
 * would replace the preview.
 */
export async function buildPreviewDocument(html: string, filePath: string): Promise<string> {
  const page = new DOMParser().parseFromString(html, "text/html");
  for (const link of page.querySelectorAll("a[href], area[href]")) {
    const address = link.getAttribute("href")?.trim() ?? "";
    if (address.startsWith("#")) link.setAttribute("href", `about:srcdoc${address}`);
    else link.setAttribute("target", "_blank");
  }
  if (filePath) await inlineNeighbours(page, filePath);
  return `${page.doctype ? "<!doctype html>" : ""}${page.documentElement.outerHTML}`;
}

async function inlineNeighbours(page: Document, filePath: string): Promise<void> {
  const budget = { bytes: INLINE_BYTES };
  const neighbour = (address: string | null) => resolveNeighbour(address ?? "", filePath);
  const styles = [...page.querySelectorAll('link[rel~="stylesheet"][href]')].map(async (link) => {
    const path = neighbour(link.getAttribute("href"));
    const text = path && (await readLocalText(path));
    if (!text) return;
    const style = page.createElement("style");
    style.textContent = text;
    link.replaceWith(style);
  });
  const pictures = [...page.querySelectorAll("img[src]")].map(async (image) => {
    const path = neighbour(image.getAttribute("src"));
    const data = path ? await readAsDataUrl(path, budget) : null;
    if (data) image.setAttribute("src", data);
  });
  await Promise.all([...styles, ...pictures]);
}

/** The file that a page means by a relative address, without its query. */
function resolveNeighbour(address: string, filePath: string): string | null {
  try {
    return resolveRelativeLocalPath(decodeURIComponent(address.replace(/[?#].*$/s, "")), filePath);
  } catch {
    return null;
  }
}

/** With `whole` also what is private, for what the user judges before it leaves. */
export async function readAsDataUrl(
  path: string,
  budget: { bytes: number },
  whole = false,
): Promise<string | null> {
  try {
    const address = `${localMediaUrlFromPath(path)}${whole ? "?whole" : ""}`;
    const answer = await fetch(client.loopbackAddress(address));
    const size = Number(answer.headers.get("Content-Length"));
    if (!answer.ok || size > budget.bytes) return null;
    budget.bytes -= size;
    const bytes = await answer.blob();
    return await new Promise((resolve, reject) => {
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result));
      reader.onerror = () => reject(reader.error);
      reader.readAsDataURL(bytes);
    });
  } catch {
    return null;
  }
}
