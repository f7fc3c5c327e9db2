// Loaded before any other script, by Nodes of any age: it is written in the oldest JavaScript.
var version = process.version;
if (parseInt(version.slice(1), 10) < 18) {
  console.error("Kestrilon 需要 Node 18 或更新的版本,现在是 " + version);
  console.error("Kestrilon needs Node 18 or newer; this is " + version);
  process.exit(1);
}
