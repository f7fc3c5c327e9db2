import { basename, dirname, join, relative } from "node:path";
import { defineConfig, type Plugin } from "vite";

/** The scripts of threads and processes are built too; any other file beside a module stays where it is. */
const filesBesideModules: Plugin = {
  name: "files-beside-modules",
  transform: {
    filter: { code: /import\.meta\.(url|dirname)/ },
    handler(code, id) {
      const folder = dirname(id);
      // From a folder of dist/ back to the sources.
      const back = `/../../${relative("", folder).replaceAll("\\", "/")}`;
      return {
        code: code
          .replaceAll(
            /(?<!\* .*)new URL\("(.+?\.ts)", import\.meta\.url\)/g,
            (_, script: string) => {
              const fileName = `${basename(script, ".ts")}.js`;
              this.emitFile({ type: "chunk", id: join(folder, script), fileName });
              return `new URL("./${fileName}", import.meta.url)`;
            },
          )
          .replaceAll("import.meta.dirname", `(import.meta.dirname + ${JSON.stringify(back)})`),
        map: null,
      };
    },
  },
};

/** Joins the host's modules and packages: loading hundreds of files takes as long as starting the browser. */
export default defineConfig({
  plugins: [filesBesideModules],
  ssr: {
    noExternal: true,
    // These bring programs, libraries or scripts of their own.
    external: [
      "@anthropic-ai/claude-agent-sdk",
      "@vscode/ripgrep",
      "onnxruntime-node",
      "onnxruntime-web",
      "pdfjs-dist",
      "sharp",
    ],
  },
  build: {
    ssr: "host/main.ts",
    target: "esnext",
    minify: false,
    rolldownOptions: {
      output: { chunkFileNames: "[name]-[hash].js", keepNames: true, comments: false },
    },
  },
});
