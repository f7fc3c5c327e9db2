import { Check, ChevronsRight, Pencil } from "lucide-react";
import { Button, type ButtonProps } from "#window/ui";

const actions = {
  confirm: { Icon: Check, iconSize: 13, variant: "pill-warning" },
  edit: { Icon: Pencil, iconSize: 12, variant: "pill-icon" },
  skip: { Icon: ChevronsRight, iconSize: 13, variant: "icon-ghost" },
} as const;

interface ActionButtonProps extends Omit<ButtonProps, "variant" | "size"> {
  action: keyof typeof actions;
}

export function DictionaryActionButton({ action, ...props }: ActionButtonProps) {
  const { Icon, iconSize, variant } = actions[action];
  const tint = action === "edit" ? "border-warning/60 text-warning hover:border-warning" : "";
  return (
    <Button
      variant={variant}
      size="pill-icon-sm"
      className={`rounded-full disabled:pointer-events-auto disabled:cursor-default ${tint}`}
      {...props}
    >
      <Icon size={iconSize} strokeWidth={2.2} aria-hidden />
    </Button>
  );
}
