/** Says why nothing can be built here: Vite takes "#" and "?" in a path for parts of an address. */
export function requirePlainPath() {
  if (!/[#?]/.test(process.cwd())) return;
  console.error(
    `路径里有“#”或“?”,程序无法准备,请给文件夹改名 · The program can't be prepared in a path with "#" or "?". Rename the folder: ${process.cwd()}`,
  );
  process.exit(1);
}
