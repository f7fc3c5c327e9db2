import { Plus } from "lucide-react";
import { useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { ProviderInfo } from "#harness";
import { ModelBrandIcon, Section } from "#window/ui";
import { EMPTY_ENDPOINT, EndpointForm } from "./endpoint-form.tsx";
import { KeyForm } from "./key-form.tsx";
import { saveKey } from "./model-changes.ts";
import { ProviderListNotice } from "./provider-list-notice.tsx";
import { SecureStorageNotice } from "./secure-storage-notice.tsx";

interface OfferProps {
  icon: ReactNode;
  title: string;
  detail: string;
}

function Offer({ icon, title, detail }: OfferProps) {
  return (
    <>
      {icon}
      <span className="min-w-0 flex-1">
        <span className="block truncate text-[13px] font-medium">{title}</span>
        <span className="block truncate text-[12px] text-hint">{detail}</span>
      </span>
    </>
  );
}

const row = "flex w-full items-center gap-3 px-4 py-2.5 text-left";

interface ClosedOfferProps extends OfferProps {
  /** What a press does. */
  action: string;
  onOpen: () => void;
}

function ClosedOffer({ action, onOpen, ...offer }: ClosedOfferProps) {
  return (
    <button
      type="button"
      onClick={onOpen}
      className={`${row} focus-ring cursor-pointer rounded-card transition-colors [--ring-offset:-2px] hover:bg-ink/4`}
    >
      <Offer {...offer} />
      <span className="text-[12px] text-accent">{action}</span>
    </button>
  );
}

interface AddProviderProps {
  /** The vendors that take a key of the user's, connected or not; absent until they are read. */
  vendors: ProviderInfo[] | undefined;
  /** Called with the id of the vendor or endpoint that was added. */
  onAdded: (id: string) => void;
}

/** Connects a vendor by its key, or an endpoint of the user's own. */
export function AddProvider({ vendors, onAdded }: AddProviderProps) {
  const { t } = useTranslation("model");
  const [openId, setOpenId] = useState<string | null>(null);
  const [isFormOpen, setIsFormOpen] = useState(false);
  const [endpoint, setEndpoint] = useState(EMPTY_ENDPOINT);

  // A vendor that was just connected stays until its form has closed.
  const candidates = vendors?.filter(({ id, configured }) => !configured || id === openId);
  const offerOf = ({ id, name, modelCount }: ProviderInfo): OfferProps => ({
    icon: <ModelBrandIcon brand={id} size={22} />,
    title: name,
    detail: t("modelAccess.modelCount", { count: modelCount }),
  });

  return (
    <div className="space-y-7">
      <div className="space-y-3">
        <SecureStorageNotice />
        <p className="text-[12px] text-hint">{t("modelAccess.ownKey")}</p>
      </div>
      <Section title={t("modelAccess.official")}>
        {!candidates && <ProviderListNotice />}
        {candidates?.length === 0 && (
          <p className="text-[12px] text-hint">{t("modelAccess.allConnected")}</p>
        )}
        <ul className="divide-y divide-stone rounded-card border border-stone bg-surface empty:hidden">
          {candidates?.map((vendor) => {
            const offer = offerOf(vendor);
            if (vendor.id !== openId)
              return (
                <li key={vendor.id}>
                  <ClosedOffer
                    {...offer}
                    action={t("modelAccess.connect")}
                    onOpen={() => setOpenId(vendor.id)}
                  />
                </li>
              );
            const detail = [offer.detail, vendor.envKey].filter(Boolean).join(" · ");
            return (
              <li key={vendor.id}>
                <div className={row}>
                  <Offer {...offer} detail={detail} />
                </div>
                <div className="px-4 pb-3.5">
                  <KeyForm
                    name={vendor.name}
                    save={(key) => saveKey(vendor, key)}
                    onSaved={() => onAdded(vendor.id)}
                    onClose={() => setOpenId(null)}
                  />
                </div>
              </li>
            );
          })}
        </ul>
      </Section>
      <Section title={t("modelAccess.custom")}>
        <div className="rounded-card border border-stone bg-surface">
          {isFormOpen ? (
            <EndpointForm
              draft={endpoint}
              onDraft={setEndpoint}
              onAdded={onAdded}
              onClose={() => setIsFormOpen(false)}
            />
          ) : (
            <ClosedOffer
              icon={
                <span className="grid size-5.5 place-items-center rounded-[5px] bg-ink/8 text-hint">
                  <Plus size={13} aria-hidden />
                </span>
              }
              title={t("modelAccess.compatEndpoint")}
              detail={t("modelAccess.compatHint")}
              action={t("modelAccess.add")}
              onOpen={() => setIsFormOpen(true)}
            />
          )}
        </div>
      </Section>
    </div>
  );
}
