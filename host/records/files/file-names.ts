import { fileKindOf } from "#api";

/** The lower-case extension without its dot: up to 8 letters or digits at the very end, else empty. */
export function extensionOf(name: string): string {
  return /\.([a-z0-9]{1,8})$/i.exec(name.trim())?.[1]?.toLowerCase() ?? "";
}

/** The name without folders and extension. */
export function stemOf(name: string): string {
  const base = name.trim().split(/[/\\]/).at(-1) ?? "";
  const extension = extensionOf(base);
  return extension ? base.slice(0, -extension.length - 1) : base;
}

/** The MIME type that a name suggests, for a file that came without one. */
export function mimeOf(name: string): string {
  return fileKindOf(extensionOf(name))?.mime ?? "application/octet-stream";
}
