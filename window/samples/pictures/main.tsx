// Every picture of the program, in both themes: `npm run pictures`. Not part of the program.
import { createRoot } from "react-dom/client";
import { loadLocale } from "#window/lib";
import { PicturesPage } from "./pictures-page.tsx";
import "../controls/controls.css";

await loadLocale(new URLSearchParams(location.search).get("locale") === "zh" ? "zh" : "en");
createRoot(document.getElementById("root")!).render(<PicturesPage />);
