import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { routesWithoutSchemas } from "./routes-without-schemas.ts";

/** The development server turns JSON into a script, which a browser refuses when the import asks for JSON. */
const jsonAsScript: Plugin = {
  name: "json-as-script",
  apply: "serve",
  transform: {
    filter: { id: /catalogue\/texts\.ts$/ },
    handler: (code) => code.replaceAll(', { with: { type: "json" } }', ""),
  },
};

/** Nothing is painted before the first script has put on the user's theme and drawn the frame. */
const themeFirst: Plugin = {
  name: "theme-first",
  transformIndexHtml: {
    order: "post",
    handler: (html) => html.replace('<script type="module"', '$& blocking="render"'),
  },
};

/** The page asks for its screens at once, not only when its first script has run. */
const screensAhead: Plugin = {
  name: "screens-ahead",
  transformIndexHtml: {
    order: "post",
    handler(_, { bundle = {} }) {
      const screens = Object.values(bundle).find(({ name }) => name === "screens");
      if (screens?.type !== "chunk") return [];
      return [screens.fileName, ...screens.imports].map((file) => ({
        tag: "link",
        attrs: { rel: "modulepreload", crossorigin: true, href: `./${file}` },
        injectTo: "head",
      }));
    },
  },
};

// A test that starts the program must not leave a slow development page behind for `npm start`.
export default defineConfig(({ command }) => {
  if (command === "build") process.env["NODE_ENV"] = "production";
  return {
    root: import.meta.dirname,
    base: "./",
    plugins: [react(), tailwindcss(), jsonAsScript, themeFirst, screensAhead, routesWithoutSchemas],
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
