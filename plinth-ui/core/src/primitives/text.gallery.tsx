/*
 * Shows all eighteen pairs of type and size, a row for each type, including the pairs that fall
 * back to the base typography.
 */
import { Box } from "./box.tsx";
import { Text } from "./text.tsx";

const TYPES = ["title", "subtitle", "body", "label", "value", "helper"] as const;
const SIZES = ["sm", "md", "lg"] as const;

export function TypesAndSizes() {
  return TYPES.map((type) => (
    <Box key={type} display="flex" gap="xl" alignItems="center">
      {SIZES.map((size) => (
        <Text key={size} type={type} size={size}>
          A {type}, {size}
        </Text>
      ))}
    </Box>
  ));
}
