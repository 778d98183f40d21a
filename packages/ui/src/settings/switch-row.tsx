import { Switch } from "@kyr/core/fields/switch.tsx";
import type { ReactNode } from "react";
import { Row } from "./section-heading.tsx";

interface SwitchRowProps {
  label: string;
  description: ReactNode;
  descriptionId: string;
  /** Undefined while it is not known; the switch is then off and disabled. */
  value: boolean | undefined;
  pending: boolean;
  onChange(value: boolean): void;
}

/** A row with a switch. The switch moves only when `value` does. */
export function SwitchRow({ value, pending, onChange, ...row }: SwitchRowProps) {
  return (
    <Row {...row}>
      <Switch
        aria-label={row.label}
        aria-describedby={row.descriptionId}
        isSelected={value ?? false}
        isDisabled={value === undefined || pending}
        onChange={onChange}
      />
    </Row>
  );
}
