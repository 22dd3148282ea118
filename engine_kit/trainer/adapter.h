// What a training can run on: the graphics cards of this machine and, after them, its processor.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace trainer {

// Callers know graphics cards only, so the processor counts as an integrated one.
struct Adapter {
  std::optional<uint32_t> card;  // its number for card::Device; none is the processor
  std::string name, kind;
  uint32_t number = 0;  // callers name it by kind and number, whatever else this machine has
  std::string pci_bus_id, driver, driver_info;
  uint32_t vendor = 0, device = 0;
  uint64_t memory = 0;  // bytes of its own
  float slowness = 0;   // see card::Card

  std::string backend() const { return card ? "Vulkan" : "Cpu"; }
  // As callers read it.
  std::string info() const;
};

struct Adapters {
  std::vector<Adapter> all;  // the fastest first
  // The one that the environment asks for, or the best where it asks for none.
  std::optional<Adapter> wanted;
  std::vector<std::string> refused;  // cards that can't be used and why, as callers read it

  // Why the wanted one trains, where there is one.
  std::string reason() const;
};
// Before this process has other threads. Cards have as long to show what they can as the caller of
// the program waits, or as long as is said here.
Adapters find_adapters(std::optional<std::chrono::milliseconds> patience = {});

// Of the machine, in bytes.
uint64_t free_memory();

}  // namespace trainer
