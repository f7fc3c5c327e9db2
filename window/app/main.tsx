import { messageOf } from "#text";
import { boot } from "./boot.ts";
import { drawNotice } from "./frame.ts";
import "./styles.css";

const mount = document.getElementById("root");
if (!mount) throw new Error("index.html 缺少 #root 挂载点");

boot(mount).catch((error: unknown) => {
  console.error("[kestrilon] 启动失败:", error);
  drawNotice(mount, `启动失败 / Failed to start: ${messageOf(error)}`);
});
