import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  root: import.meta.dirname,
  base: "./",
  plugins: [react(), tailwindcss()],
  worker: { format: "es" },
  build: {
    outDir: "../dist/window",
    emptyOutDir: true,
    target: "esnext",
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 5000, // The page comes from the disk.
  },
});
