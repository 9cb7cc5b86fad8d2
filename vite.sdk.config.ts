import { execFileSync } from "node:child_process";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";

const inRoot = (file: string) => fileURLToPath(new URL(file, import.meta.url));

/** The library for programs of others, with its type declarations, and the headless runner. They need no package. */
export default defineConfig({
  publicDir: false,
  plugins: [
    {
      name: "declarations",
      writeBundle() {
        const compiler = [inRoot("node_modules/typescript/bin/tsc"), "-p", inRoot("src/sdk")];
        execFileSync(process.execPath, compiler, { stdio: "inherit" });
      },
    },
  ],
  build: {
    ssr: true,
    outDir: "dist/sdk",
    emptyOutDir: true,
    target: "node20",
    minify: false,
    rolldownOptions: {
      input: { index: "src/sdk/index.ts", headless: "src/sdk/headless/index.ts" },
      output: { entryFileNames: "[name].js", chunkFileNames: "[name]-[hash].js" },
    },
  },
});
