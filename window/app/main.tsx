import type { Bridge } from "#api";

declare global {
  interface Window {
    kestrilon: Bridge;
  }
}

const root = document.getElementById("root");
if (!root) throw new Error("index.html 缺少 #root 挂载点");
const { profiles, currentId } = await window.kestrilon.profiles.list();
root.textContent = profiles.find((profile) => profile.id === currentId)?.name ?? "";
