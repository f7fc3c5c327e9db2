// Every control in every variant, in both themes: `npm run controls`. Not part of the program.
import { createRoot } from "react-dom/client";
import { loadLocale, initTheme } from "#window/lib";
import { ControlsPage } from "./controls-page.tsx";
import "./controls.css";

const search = new URLSearchParams(location.search);
initTheme();
await loadLocale(search.get("locale") === "zh" ? "zh" : "en");
createRoot(document.getElementById("root")!).render(<ControlsPage />);
