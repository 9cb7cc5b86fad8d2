import { readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build, defineConfig, type Plugin } from "vite";

const inRoot = (...parts: string[]) => path.join(fileURLToPath(new URL(".", import.meta.url)), ...parts);

/**
 * Each folder of `src/engine-plugins` becomes one file that needs no other: the engine loads it by its path and
 * has none of our packages.
 */
function enginePlugins(): Plugin {
  return {
    name: "engine-plugins",
    async buildStart() {
      const outDir = inRoot("dist", "engine-plugins");
      rmSync(outDir, { recursive: true, force: true });
      for (const entry of readdirSync(inRoot("src", "engine-plugins"), { withFileTypes: true })) {
        if (!entry.isDirectory()) continue;
        await build({
          configFile: false,
          logLevel: "error",
          publicDir: false,
          ssr: { noExternal: true },
          build: {
            ssr: inRoot("src", "engine-plugins", entry.name, "index.ts"),
            outDir,
            emptyOutDir: false,
            minify: false,
            rolldownOptions: { output: { entryFileNames: `${entry.name}.js`, codeSplitting: false } },
          },
        });
      }
    },
  };
}

/** Every entry that runs in Node.js. Packages stay outside: they are installed beside the build. */
export default defineConfig({
  publicDir: false,
  plugins: [enginePlugins()],
  build: {
    ssr: true,
    outDir: "dist/main",
    emptyOutDir: true,
    target: "node20",
    minify: false,
    sourcemap: true,
    rolldownOptions: {
      input: { main: "src/main/app/main.ts" },
      output: { entryFileNames: "[name].js", chunkFileNames: "[name]-[hash].js" },
    },
  },
});
