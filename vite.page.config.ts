import path from "node:path";
import { fileURLToPath } from "node:url";
import { build, defineConfig, type Plugin } from "vite";

const BOOT_SCRIPT = fileURLToPath(new URL("./src/renderer/start/boot.ts", import.meta.url));

/**
 * Puts the boot script first into the page's head, as a file of its own that the browser runs at once. A module
 * would run only after the first paint, and the page's security policy allows no script in the markup.
 */
function bootScript(): Plugin {
  const fileName = "assets/boot.js";
  return {
    name: "boot-script",
    async buildStart() {
      const result = await build({
        configFile: false,
        logLevel: "error",
        build: { write: false, lib: { entry: BOOT_SCRIPT, formats: ["iife"], name: "boot" } },
      });
      const [output] = [result].flat();
      if (!output || !("output" in output)) throw new Error(`${path.basename(BOOT_SCRIPT)} was not built.`);
      this.addWatchFile(BOOT_SCRIPT);
      this.emitFile({ type: "asset", fileName, source: output.output[0].code });
    },
    transformIndexHtml: () => [{ tag: "script", attrs: { src: `/${fileName}` }, injectTo: "head-prepend" }],
  };
}

export default defineConfig({
  root: "src/renderer",
  base: "/",
  publicDir: false,
  plugins: [bootScript()],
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
