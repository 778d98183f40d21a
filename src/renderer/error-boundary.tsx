import { Component, type ErrorInfo, type ReactNode } from "react";

interface ErrorBoundaryProps {
  children: ReactNode;
  /** Reports what a component threw. The stack is empty when it is not known. */
  onError(error: unknown, componentStack: string): void;
}

/** Permanently replaces the page once a component has thrown while rendering. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    this.props.onError(error, componentStack ?? "");
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <div
        role="alert"
        className="flex h-screen w-screen flex-col items-center justify-center gap-1 bg-background text-center text-foreground"
      >
        <p className="font-medium text-sm">Tessary hit an unexpected error.</p>
        <p className="text-muted-foreground text-xs">
          Reload (View &gt; Reload) to continue. The error has been reported.
        </p>
      </div>
    );
  }
}
