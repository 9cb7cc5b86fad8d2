import { defineConfig } from "vite";

export default defineConfig({
  root: "src/renderer",
  base: "/",
  publicDir: false,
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
