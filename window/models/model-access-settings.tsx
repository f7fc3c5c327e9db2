import { useState } from "react";
import { useProviders } from "#window/lib";
import { AddProvider } from "./add-provider.tsx";
import { ConnectedModels } from "./connected-models.tsx";
import { RELAY_ID } from "./model-ids.ts";

interface ModelAccessSettingsProps {
  view: "main" | "add";
  onViewChange: (view: "main" | "add") => void;
}

/** Which models the program can use, and which one it uses when nobody chooses. */
export function ModelAccessSettings({ view, onViewChange }: ModelAccessSettingsProps) {
  const { data: providers } = useProviders();
  /** The cards that the user opened or closed. */
  const [expanded, setExpanded] = useState<Record<string, boolean>>({});
  const expand = (id: string, isOpen: boolean) =>
    setExpanded((cards) => ({ ...cards, [id]: isOpen }));
  const [added, setAdded] = useState<string | null>(null);

  if (view === "main")
    return (
      <ConnectedModels
        expanded={expanded}
        onExpand={expand}
        added={added}
        onAdd={() => {
          setAdded(null);
          onViewChange("add");
        }}
      />
    );
  return (
    <AddProvider
      vendors={providers?.filter(({ id, kind }) => kind === "builtin" && id !== RELAY_ID)}
      onAdded={(id) => {
        expand(id, true);
        setAdded(id);
        onViewChange("main");
      }}
    />
  );
}
