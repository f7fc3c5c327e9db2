import { useTranslation } from "react-i18next";
import { ExternalPermissions } from "#api";
import { classes, Switch } from "#window/ui";

interface PermissionFieldsProps {
  value: ExternalPermissions;
  disabled: boolean;
  onChange: (permissions: ExternalPermissions) => void;
}

export function PermissionFields({ value, disabled, onChange }: PermissionFieldsProps) {
  const { t } = useTranslation("settings", { keyPrefix: "externalTools" });
  return (
    <div className="flex flex-wrap gap-x-6 gap-y-2 text-[12.5px]">
      {ExternalPermissions.keyof().options.map((key) => (
        <label
          key={key}
          className={classes("flex items-center gap-2", disabled ? "text-hint" : "cursor-pointer")}
        >
          <Switch
            size="sm"
            checked={value[key]}
            disabled={disabled}
            onCheckedChange={(isOn) => onChange({ ...value, [key]: isOn })}
          />
          {t(`permission.${key}`)}
        </label>
      ))}
    </div>
  );
}
