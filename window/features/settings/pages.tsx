import {
  BookText,
  Download,
  LayoutGrid,
  Link,
  Mail,
  SquareTerminal,
  Upload,
  type LucideIcon,
} from "lucide-react";
import type { ComponentType } from "react";
import { ModelAccessSettings } from "#window/models";
import { ContactPage } from "./contact-page.tsx";
import { DictionaryPage, PendingWordsBadge } from "./dictionary/dictionary-page.tsx";
import { ExportPage } from "./export/export-page.tsx";
import { ExternalToolsPage } from "./external-tools/external-tools-page.tsx";
import { ImportPage } from "./import/import-page.tsx";
import { OverviewPage } from "./overview/overview-page.tsx";
import { PlovikPage } from "./plovik/plovik-page.tsx";

/** A page's key; its title is the text `settings:shell.title` of that key. */
export type SettingsView =
  | "root"
  | "models"
  | "models-add"
  | "dictionary"
  | "export"
  | "import"
  | "plovik"
  | "external-tools"
  | "contact";

/** Where pages lead out of the settings. */
export interface PageLinks {
  /** Sessions were imported. */
  onImported: () => void;
  onOpenSource: (sourceId: string) => void;
}

export interface PageProps extends PageLinks {
  view: SettingsView;
  show: (view: SettingsView) => void;
}

interface Page {
  view: SettingsView;
  Content: ComponentType<PageProps>;
  /** A page without an icon has no row: it is reached from the overview. */
  Icon?: LucideIcon;
  /** Stands in the row after the title. */
  Badge?: ComponentType;
}

function Overview({ show }: PageProps) {
  return (
    <OverviewPage onModelAccess={() => show("models")} onAddModel={() => show("models-add")} />
  );
}

function ModelAccess({ view, show }: PageProps) {
  return (
    <ModelAccessSettings
      view={view === "models-add" ? "add" : "main"}
      onViewChange={(next) => show(next === "add" ? "models-add" : "models")}
    />
  );
}

/** The pages, in the order of their rows. */
export const PAGES: readonly Page[] = [
  { view: "root", Content: Overview, Icon: LayoutGrid },
  { view: "models", Content: ModelAccess },
  { view: "models-add", Content: ModelAccess },
  { view: "dictionary", Content: DictionaryPage, Icon: BookText, Badge: PendingWordsBadge },
  { view: "export", Content: ExportPage, Icon: Download },
  { view: "import", Content: ImportPage, Icon: Upload },
  { view: "plovik", Content: PlovikPage, Icon: Link },
  { view: "external-tools", Content: ExternalToolsPage, Icon: SquareTerminal },
  { view: "contact", Content: ContactPage, Icon: Mail },
];
