/** The PDF library's build for older versions of Node.js replaces these by its own, which take ten times as long. */
const OWN = (
  [
    [Array.prototype, "push"],
    [JSON, "parse"],
    [JSON, "stringify"],
  ] as const
).map(([owner, name]) => ({ owner, name, property: Object.getOwnPropertyDescriptor(owner, name) ?? {} }));

/** From the address of its package's folder. All that runs in the process keeps the language's own functions. */
export async function loadPdfLibrary(
  folder: string,
): Promise<typeof import("pdfjs-dist/legacy/build/pdf.mjs")> {
  const load = (part: string) => import(/* @vite-ignore */ `${folder}/legacy/build/${part}.mjs`);
  try {
    // The library would load it later, and that replaces them too.
    await load("pdf.worker");
    return await load("pdf");
  } finally {
    for (const { owner, name, property } of OWN) Object.defineProperty(owner, name, property);
  }
}
