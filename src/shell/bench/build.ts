import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { build } from "vite";

/** A page of a few bytes with the shell's page half on it. */
export async function buildPage(folder: string): Promise<string> {
  const pageDir = path.join(folder, "page");
  mkdirSync(pageDir, { recursive: true });
  writeFileSync(
    path.join(pageDir, "index.html"),
    '<!doctype html><title>Test page</title><script type="module" src="/page.js"></script><body>ready',
  );
  await bundle("page.ts", pageDir, false);
  return pageDir;
}

/** A program that shows that page. The folder must lie where the program finds its packages. */
export async function buildProgram(folder: string): Promise<string> {
  await bundle("program.ts", folder, true);
  return path.join(folder, "program.js");
}

/** Bundles one file of this folder, as the application's build does. */
async function bundle(entry: string, outDir: string, forNode: boolean): Promise<void> {
  await build({
    configFile: false,
    logLevel: "error",
    publicDir: false,
    build: {
      outDir,
      emptyOutDir: false,
      minify: false,
      ssr: forNode,
      rolldownOptions: {
        input: path.join(import.meta.dirname, entry),
        output: { entryFileNames: "[name].js", format: "es" },
      },
    },
  });
}
