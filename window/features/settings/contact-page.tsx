import { Copy, ExternalLink, FileText, Mail, Shield } from "lucide-react";
import { useEffect, useState, type ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import { SUPPORT_EMAIL, SUPPORT_MAILTO } from "#api";
import { useLocale, websiteLegalLinks } from "#window/lib";
import { Button, classes, toastError } from "#window/ui";
import { settingsIconProps } from "./icon-props.ts";

const LEGAL_ROWS = [
  { document: "privacy", Icon: Shield },
  { document: "terms", Icon: FileText },
] as const;

const COPIED_MS = 1600;

/** The maker's address and published documents. */
export function ContactPage() {
  const { t } = useTranslation(["settings", "ui"]);
  const links = websiteLegalLinks("global", useLocale());
  return (
    <div className="divide-y divide-stone text-[13px]">
      <div className="flex items-center gap-3 pb-4">
        <Mail {...settingsIconProps} size={16} />
        <div className="flex-1">
          <div>{t("contact.supportEmail")}</div>
          <OutsideLink
            href={SUPPORT_MAILTO}
            className="font-mono text-[12px] text-accent hover:underline"
          >
            {SUPPORT_EMAIL}
          </OutsideLink>
        </div>
        <CopyAddress />
      </div>
      {LEGAL_ROWS.map(({ document, Icon }) => (
        <OutsideLink
          key={document}
          href={links[document]}
          className="flex items-center gap-3 py-4 pr-2 hover:text-accent"
        >
          <Icon {...settingsIconProps} size={16} />
          <span className="flex-1">{t(`ui:legalLinks.${document}`)}</span>
          <ExternalLink size={12} strokeWidth={1.8} aria-hidden />
        </OutsideLink>
      ))}
    </div>
  );
}

function OutsideLink({ href, className, children }: ComponentProps<"a"> & { href: string }) {
  return (
    <a
      href={href}
      className={classes("focus-ring transition-colors", className)}
      onClick={(event) => {
        event.preventDefault();
        window.kestrilon.openExternal(href).catch(toastError);
      }}
    >
      {children}
    </a>
  );
}

function CopyAddress() {
  const { t } = useTranslation(["settings", "common"]);
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    const timer = isCopied ? setTimeout(() => setIsCopied(false), COPIED_MS) : undefined;
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    navigator.clipboard.writeText(SUPPORT_EMAIL).then(() => setIsCopied(true), toastError);
  return (
    <Button
      variant="text-accent"
      size="inline"
      className="gap-1.5 p-2 text-[12px]"
      title={t("contact.copyEmail")}
      aria-label={t("contact.copyEmail")}
      onClick={() => void copy()}
    >
      <span role="status">{isCopied && t("common:copied")}</span>
      <Copy {...settingsIconProps} size={13} />
    </Button>
  );
}
