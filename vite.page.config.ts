import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build, defineConfig, type Plugin } from "vite";

const source = (file: string) => fileURLToPath(new URL(`./src/${file}`, import.meta.url));

/**
 * What has to run before the page's modules, each as a file of its own in the page's head. The boot script runs
 * before the first paint; a module would come after it, and the page's security policy allows no script in the
 * markup. The bridge connects while the modules are still loading, whose order in shared files is not theirs.
 */
const FIRST_SCRIPTS = [
  { name: "boot", entry: source("renderer/start/boot.ts"), attrs: {} },
  { name: "bridge", entry: source("bridge/install.ts"), attrs: { defer: true } },
];

function firstScripts(): Plugin {
  const fileNameOf = (name: string) => `assets/${name}.js`;
  return {
    name: "first-scripts",
    async buildStart() {
      for (const { name, entry } of FIRST_SCRIPTS) {
        const result = await build({
          configFile: false,
          logLevel: "error",
          build: { write: false, target: "chrome120", lib: { entry, formats: ["iife"], name } },
        });
        const [output] = [result].flat();
        if (!output || !("output" in output)) throw new Error(`${path.basename(entry)} was not built.`);
        this.emitFile({ type: "asset", fileName: fileNameOf(name), source: output.output[0].code });
      }
    },
    transformIndexHtml: () =>
      FIRST_SCRIPTS.map(({ name, attrs }) => ({
        tag: "script",
        attrs: { src: `/${fileNameOf(name)}`, ...attrs },
        injectTo: "head-prepend" as const,
      })),
  };
}

const PDF_LIBRARY = fileURLToPath(new URL("./node_modules/pdfjs-dist/", import.meta.url));

/** The PDF library asks for these by their names, when a document needs them. */
function pdfLibraryFiles(): Plugin {
  return {
    name: "pdf-library-files",
    generateBundle() {
      for (const folder of ["cmaps", "standard_fonts", "wasm", "iccs"]) {
        for (const name of readdirSync(path.join(PDF_LIBRARY, folder))) {
          const source = readFileSync(path.join(PDF_LIBRARY, folder, name));
          this.emitFile({ type: "asset", fileName: `pdf-library/${folder}/${name}`, source });
        }
      }
    },
  };
}

export default defineConfig({
  root: "src/renderer",
  base: "/",
  publicDir: false,
  plugins: [firstScripts(), pdfLibraryFiles()],
  // Tests build the page too, and would otherwise get the slower development builds of packages.
  resolve: { conditions: ["production", "module", "browser"] },
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    target: "chrome120",
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 4000,
  },
});
