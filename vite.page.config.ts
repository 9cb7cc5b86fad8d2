import { defineConfig } from "vite";

export default defineConfig({
  root: "src/renderer",
  base: "/",
  publicDir: false,
  build: {
    outDir: "../../dist/renderer",
    emptyOutDir: true,
    target: "chrome120",
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 4000,
  },
});
