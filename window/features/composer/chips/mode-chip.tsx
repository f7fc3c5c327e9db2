import { Shield } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ModeInfo, RuntimeCapabilities } from "#harness";
import { ChipMenu, MenuRow } from "./chip-menu.tsx";

/** Each agent has its own name for the mode in which it works without being asked at every step. */
const AUTO_EQUIVALENT = new Set(["workspace-write", "auto"]);
const tones = { plan: "text-accent", danger: "text-error" };

interface ModeChipProps {
  modes: readonly ModeInfo[];
  value: string;
  capabilities: RuntimeCapabilities | null;
  onChange: (modeId: string) => void;
}

/** What the agent may do without asking. */
export function ModeChip({ modes, value, capabilities, onChange }: ModeChipProps) {
  const { t } = useTranslation(["agent", "model"]);
  const modeLabel = ({ id, label }: ModeInfo) =>
    AUTO_EQUIVALENT.has(id) ? t("chips.auto") : label;
  const current = modes.find(({ id }) => id === value);
  const isUnenforced = capabilities !== null && !capabilities.sandboxModes.includes(value);
  return (
    <ChipMenu
      icon={<Shield size={12} aria-hidden />}
      text={`${current ? modeLabel(current) : value}${isUnenforced ? " ⚠" : ""}`}
      className={current?.tone && tones[current.tone]}
      title={isUnenforced ? t("model:modeChip.unenforced") : t("chips.permission")}
    >
      {(close) =>
        modes.map((mode) => (
          <MenuRow
            key={mode.id}
            className={mode.tone && tones[mode.tone]}
            label={modeLabel(mode)}
            description={mode.description}
            // Corrects the mode's own description, which promises a sandbox.
            warning={isUnenforced && mode === current && t("model:modeChip.unenforced")}
            isCurrent={mode === current}
            onClick={() => {
              close();
              if (mode !== current) onChange(mode.id);
            }}
          />
        ))
      }
    </ChipMenu>
  );
}
