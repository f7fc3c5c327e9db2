/*
 * Shows the state of the connection and lets the user pair or unlink it. The status query is the
 * source of truth and is polled; pairing and unlinking are mutations that make it stale once they
 * settle, whether they succeed or fail. The code from a successful pairing lives in local state,
 * since the status does not supply it here, and is dropped when the status shows that it has
 * served its purpose. Actions, Parties and Counters draw from the status alone and report presses
 * upward.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Link } from "lucide-react";
import { useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { plovikConnectorRoutes, type PlovikConnectorStatus, type PlovikPairing } from "#api";
import { api, formatDateTime, profileLabel, queryClient, queryKeys, useFailure } from "#window/lib";
import { Button, confirm } from "#window/ui";
import { CARD, Failure, Hint, StatePill } from "../page-parts.tsx";
import { PairingPanel } from "./pairing-panel.tsx";

/**
 * The answer to pairing brings a code, not a connection, so the card learns through this polling
 * that the code was used.
 */
const POLL_MS = 3000;

/**
 * Linked covers connections that are being made or retried, not just a working one; an unknown
 * status counts as not linked.
 */
const isLinked = (status: PlovikConnectorStatus | undefined): boolean =>
  ["connecting", "connected", "retrying"].includes(status?.state ?? "");

/**
 * The key leaves out the profile, and invalidation matches by prefix, so the status of every
 * profile is marked stale.
 */
const refresh = () => void queryClient.invalidateQueries({ queryKey: queryKeys.plovikStatus() });

export function ConnectionCard({ profileId }: { profileId: string }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const [pairing, setPairing] = useState<PlovikPairing | null>(null);
  const query = useQuery({
    queryKey: [...queryKeys.plovikStatus(), profileId],
    queryFn: ({ signal }) => api(plovikConnectorRoutes.status, { signal }),
    refetchInterval: POLL_MS,
    staleTime: 0,
  });
  const status = query.data;
  const failure = useFailure(query);
  const pair = useMutation({
    mutationFn: () => api(plovikConnectorRoutes.pair, { body: {} }),
    onSuccess: setPairing,
    onSettled: refresh,
  });
  const unlink = useMutation({
    mutationFn: () => api(plovikConnectorRoutes.unlink, { body: {} }),
    onSuccess() {
      setPairing(null);
      // Without the reset, an earlier pairing failure would show again as soon as the status is no
      // longer linked.
      pair.reset();
    },
    onSettled: refresh,
  });

  const state = status?.state;
  // Set during rendering, so React draws again at once without showing the old code. The test for
  // pairing ends this: on the next pass it is null.
  if (pairing && (state === "connected" || state === "unavailable")) setPairing(null);
  // A code that was refused says nothing of a connection that stands.
  const pairingFailed = pair.isError && !isLinked(status);
  const hasFailed = failure || pairingFailed || unlink.isError || status?.lastError;

  // While connecting or retrying, the pairing panel is hidden but its code is kept, so it returns
  // if the state falls back to pairing. The key makes a fresh panel for a code with another
  // expiry.
  return (
    <section className={CARD}>
      <div className="space-y-3 p-5">
        <header className="flex min-h-6.5 items-center gap-3">
          <Link size={18} aria-hidden className="shrink-0 text-accent" />
          <h2 className="flex-1 text-[14px] font-semibold">{t("title")}</h2>
          {state && <StatePill isLive={state === "connected"}>{t(`state.${state}`)}</StatePill>}
        </header>
        {!status && !failure && (
          <div className="min-h-10.5">
            <Hint>{t("loading")}</Hint>
          </div>
        )}
        {status && <Parties status={status} />}
        {status?.configured === false && <Hint>{t("unavailable")}</Hint>}
        {hasFailed && <Failure>{t("error")}</Failure>}
        {status && <Counters status={status} />}
      </div>
      <footer className="flex flex-wrap items-center gap-3 border-t border-stone px-5 py-4">
        <div className="min-w-48 flex-1">
          <Hint>{t(isLinked(status) ? "receivingHint" : "description")}</Hint>
        </div>
        {status && (
          <Actions
            status={status}
            isPairing={pairing !== null}
            disabled={pair.isPending || unlink.isPending}
            onPair={pair.mutate}
            onUnlink={unlink.mutate}
          />
        )}
      </footer>
      {pairing && !isLinked(status) && <PairingPanel key={pairing.expiresAt} pairing={pairing} />}
    </section>
  );
}

interface ActionsProps {
  status: PlovikConnectorStatus;
  /** A code is shown. */
  isPairing: boolean;
  disabled: boolean;
  onPair: () => void;
  onUnlink: () => void;
}

function Actions({ status, isPairing, disabled, onPair, onUnlink }: ActionsProps) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const { state, configured, lastError } = status;
  // A connection that the service has revoked refuses every new code until it is unlinked here.
  const isRevoked = state === "unlinked" && Boolean(lastError);

  async function askToUnlink(): Promise<void> {
    const question = { title: t("unlinkTitle"), description: t("unlinkDescription") };
    // Nothing is unlinked unless the question is answered with yes.
    if (await confirm({ ...question, confirmText: t("unlink") })) onUnlink();
  }
  // Both buttons can stand together, as in the state pairing when configured; with neither, the
  // empty box is hidden. onPair is wrapped so that the click event is not handed to the mutation.
  return (
    <div className="flex gap-2 empty:hidden">
      {configured && !isLinked(status) && (
        <Button size="sm" disabled={disabled} onClick={() => onPair()}>
          {t(isPairing ? "pairAgain" : "pair")}
        </Button>
      )}
      {(isLinked(status) || state === "pairing" || isRevoked) && (
        <Button size="sm" variant="outline" disabled={disabled} onClick={() => void askToUnlink()}>
          {t("unlink")}
        </Button>
      )}
    </div>
  );
}

function Parties({ status }: { status: PlovikConnectorStatus }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const { owner, profileId, profileName } = status;
  // Without a profile there is no destination, so the whole list is left out. The account is shown
  // only while linked.
  if (!profileId) return null;
  return (
    <dl className="grid grid-cols-2 gap-4 pt-1">
      {isLinked(status) && owner && (
        <Party label={t("account")}>
          {owner.nickname}
          <span className="block text-[12px] text-hint tabular-nums">{owner.maskedPhone}</span>
        </Party>
      )}
      <Party label={t("destination")}>{profileLabel(profileId, profileName || profileId)}</Party>
    </dl>
  );
}

function Party({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt className="text-[11px] text-hint">{label}</dt>
      <dd className="mt-1 text-[14px] wrap-anywhere">{children}</dd>
    </div>
  );
}

function Counters({ status }: { status: PlovikConnectorStatus }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const { lastReceivedAt, pendingAcks, gone } = status;
  // Each line stands only when it has something to tell, so a connection that has received nothing
  // draws none of them.
  return (
    <>
      {lastReceivedAt && <Hint>{t("lastReceived", { time: formatDateTime(lastReceivedAt) })}</Hint>}
      {pendingAcks > 0 && <Hint>{t("pendingAcks", { count: pendingAcks })}</Hint>}
      {gone.count > 0 && (
        <Hint>{t("gone", { count: gone.count, time: formatDateTime(gone.lastAt) || "—" })}</Hint>
      )}
    </>
  );
}
