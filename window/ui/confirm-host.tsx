import { useRef, useState, type Ref } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "#window/lib";
import { Button } from "./button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogTitle } from "./dialog.tsx";
import { question, type Question } from "./questions.ts";
import { Input } from "./text-fields.tsx";

type PlainQuestion = Exclude<Question, { kind: "custom" }>;

interface AnswerFormProps {
  asked: PlainQuestion;
  cancelRef: Ref<HTMLButtonElement>;
}

function toneOf({ kind, options }: PlainQuestion): "danger" | "primary" {
  return options.tone ?? (kind === "prompt" ? "primary" : "danger");
}

/** The field and the buttons of a plain question. */
function AnswerForm({ asked, cancelRef }: AnswerFormProps) {
  const { t } = useTranslation("common");
  const isPrompt = asked.kind === "prompt";
  const [text, setText] = useState((isPrompt && asked.options.initialValue) || "");
  const isBlank = isPrompt && !text.trim();

  function accept() {
    if (asked.kind === "confirm") asked.answer(true);
    else if (!isBlank) asked.answer(text.trim());
  }

  return (
    <>
      {isPrompt && (
        <Input
          className="mt-4"
          aria-label={asked.options.title}
          placeholder={asked.options.placeholder}
          value={text}
          onValueChange={setText}
          // The Enter that ends an input method's composition belongs to the text.
          onKeyDown={({ key, nativeEvent }) => {
            if (key === "Enter" && !nativeEvent.isComposing) accept();
          }}
        />
      )}
      <div className="mt-5 flex gap-2.5">
        <Button
          size="pill-lg"
          variant={toneOf(asked) === "primary" ? "pill-primary" : "pill-danger"}
          disabled={isBlank}
          onClick={accept}
        >
          {asked.options.confirmText ?? t(isPrompt ? "save" : "delete")}
        </Button>
        <Button ref={cancelRef} size="pill-lg" variant="pill" onClick={asked.cancel}>
          {(asked.kind === "confirm" && asked.options.cancelText) || t("cancel")}
        </Button>
      </div>
    </>
  );
}

/** Shows the question that `confirm`, `prompt` or `openDialog` asks. */
export function ConfirmHost() {
  const asked = useStore(question);
  // What was asked last stays to be seen while the dialog fades.
  const [shown, setShown] = useState(asked);
  if (asked && asked !== shown) setShown(asked);
  const cancelRef = useRef<HTMLButtonElement>(null);
  // An Enter that was still on its way must not delete anything.
  const isRisky = shown?.kind === "confirm" && toneOf(shown) === "danger";

  return (
    <Dialog open={asked !== null} onOpenChange={(isOpen) => isOpen || asked?.cancel()}>
      {shown && (
        <DialogContent
          key={shown.id}
          className="w-[min(430px,100vw-2rem)]"
          initialFocus={isRisky ? cancelRef : true}
        >
          <DialogTitle className="text-[16px]">{shown.options.title}</DialogTitle>
          {shown.options.description && (
            <DialogDescription>{shown.options.description}</DialogDescription>
          )}
          {shown.kind === "custom" ? (
            shown.options.render(shown.answer)
          ) : (
            <AnswerForm asked={shown} cancelRef={cancelRef} />
          )}
        </DialogContent>
      )}
    </Dialog>
  );
}
