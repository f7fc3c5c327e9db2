import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

// A test that starts the program must not leave a slow development page behind for `npm start`.
export default defineConfig(({ command }) => {
  if (command === "build") process.env["NODE_ENV"] = "production";
  return {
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
      // Our modules only define things: what a part of the page doesn't use is left out of it.
      rolldownOptions: {
        treeshake: {
          moduleSideEffects: (id) => (/node_modules|main\.tsx|\.css/.test(id) ? undefined : false),
        },
      },
    },
  };
});
