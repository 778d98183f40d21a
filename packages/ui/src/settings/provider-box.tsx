import type { ReactNode } from "react";
import { ErrorAlert } from "../components/error-alert.tsx";
import { BOX, Row } from "./section-heading.tsx";

interface ProviderBoxProps {
  title: string;
  description: string;
  /** A button beside the title. */
  action?: ReactNode;
  error: string | undefined;
  /** The provider's form. */
  children?: ReactNode;
}

/** The box of one provider, which ends with its last failure. */
export function ProviderBox({ title, description, action, error, children }: ProviderBoxProps) {
  return (
    <section aria-label={title} className={BOX}>
      <Row label={<h2>{title}</h2>} description={description}>
        {action}
      </Row>
      {(children || error !== undefined) && (
        <div className="flex flex-col gap-3 p-4">
          {children}
          <ErrorAlert message={error} />
        </div>
      )}
    </section>
  );
}
