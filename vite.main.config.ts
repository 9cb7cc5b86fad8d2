import { defineConfig } from "vite";

/** Every entry that runs in Node.js. Packages stay outside: they are installed beside the build. */
export default defineConfig({
  publicDir: false,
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
