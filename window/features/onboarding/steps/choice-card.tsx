import type { ReactNode } from "react";
import { Button, type ButtonProps } from "#window/ui";

interface ChoiceCardProps extends ButtonProps {
  icon?: ReactNode;
  heading: string;
  detail: string;
}

export function ChoiceCard({ icon, heading, detail, ...props }: ChoiceCardProps) {
  return (
    <Button
      variant="card"
      size="auto"
      className="flex flex-col items-start gap-1 bg-surface/60 px-4 py-3.5 ring-accent/15 data-[active=true]:ring-3"
      {...props}
    >
      {icon}
      <span className="text-[14px] font-medium">{heading}</span>
      <span className="text-[12px] leading-5 text-hint">{detail}</span>
    </Button>
  );
}
