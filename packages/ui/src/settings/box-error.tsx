import { ErrorAlert } from "../components/error-alert.tsx";

/** The last failure of a box, as its closing row. */
export function BoxError({ message }: { message: string | undefined }) {
  if (message === undefined) return null;
  return (
    <div className="p-3">
      <ErrorAlert message={message} />
    </div>
  );
}
